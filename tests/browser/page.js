// Runs in the browser: does the same as a talker. `say` takes a message to the other side, `hear` gets its messages.
const messageSizes = [1, 2, 1000, 1200, 16384, 65535, 65536];
const wantedPictures = 30;

const connection = new RTCPeerConnection();
const counts = { messages: 0, pictures: 0 };
connection.onicecandidate = ({ candidate }) => candidate && say({ candidate: candidate.candidate });

async function describe(description) {
  await connection.setLocalDescription(description);
  await say({ description: connection.localDescription.sdp });
}

async function hear({ description, candidate, mid }) {
  if (description) {
    const type = connection.localDescription ? 'answer' : 'offer';
    await connection.setRemoteDescription({ type, sdp: description });
    if (type === 'offer') await describe(await connection.createAnswer());
  }
  if (candidate) await connection.addIceCandidate({ candidate, sdpMid: mid });
}

/// Returns every message that comes through the other side's channel.
connection.ondatachannel = ({ channel }) => {
  channel.binaryType = 'arraybuffer';
  channel.onmessage = ({ data }) => channel.send(data);
};

async function sendMessages() {
  const channel = connection.createDataChannel('page');
  channel.binaryType = 'arraybuffer';
  await new Promise((resolve) => { channel.onopen = resolve; });
  for (const size of messageSizes) {
    const message = new Uint8Array(size).map((_, i) => i * 11 + size);
    const returned = new Promise((resolve) => { channel.onmessage = resolve; });
    channel.send(message);
    const bytes = new Uint8Array((await returned).data);
    if (bytes.length === size && bytes.every((byte, i) => byte === message[i])) ++counts.messages;
  }
  return channel;
}

/// The upper half has one colour, by which the other side knows the picture.
function showPictures() {
  const canvas = document.createElement('canvas');
  [canvas.width, canvas.height] = [640, 360];
  const context = canvas.getContext('2d');
  let number = 0;
  setInterval(() => {
    context.fillStyle = 'rgb(60, 200, 60)';
    context.fillRect(0, 0, 640, 180);
    for (let i = 0; i < 40; ++i) {
      context.fillStyle = `hsl(${(i * 31 + number) % 360}, 80%, 50%)`;
      context.fillRect(i * 16, 180, 16, 180);
    }
    ++number;
  }, 33);
  const stream = canvas.captureStream(30);
  connection.addTrack(stream.getVideoTracks()[0], stream);
}

/// Counts the pictures in the talker's colour.
const allPictures = new Promise((resolve) => {
  connection.ontrack = ({ track }) => {
    const video = document.createElement('video');
    Object.assign(video, { muted: true, autoplay: true, srcObject: new MediaStream([track]) });
    document.body.append(video);
    const context = document.createElement('canvas').getContext('2d', { willReadFrequently: true });
    const look = () => {
      context.drawImage(video, 0, 0);
      const [red, green, blue] = context.getImageData(100, 50, 1, 1).data;
      if (Math.abs(red - 60) + Math.abs(green - 60) + Math.abs(blue - 200) < 60) ++counts.pictures;
      if (counts.pictures >= wantedPictures) resolve();
      video.requestVideoFrameCallback(look);
    };
    video.requestVideoFrameCallback(look);
  };
});

/// Ends once everything got through both ways.
async function talk(offers) {
  showPictures();
  const channel = sendMessages();
  if (offers) await describe(await connection.createOffer());
  await allPictures;
  globalThis.channel = await channel;
  return counts;
}

/// Waits until the other side has closed the connection.
async function isClosed() {
  if (channel.readyState !== 'closed') await new Promise((resolve) => { channel.onclose = resolve; });
}
