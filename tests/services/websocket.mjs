// The service's half of a websocket (RFC 6455). It takes what the engine sends and nothing else: each message is one
// masked text frame.

import { createHash } from 'node:crypto';

export const opcodes = { text: 1, binary: 2, close: 8, ping: 9, pong: 10 };
const largest = 65_536;

export function acceptKey(key) {
  return createHash('sha1').update(key + '258EAFA5-E914-47DA-95CA-C5AB0DC85B11').digest('base64');
}

/// One frame. With a mask it is one that no client may accept.
export function frameOf(opcode, payload, { masked = false } = {}) {
  const body = Buffer.from(payload);
  const header = Buffer.alloc(body.length < 126 ? 2 : body.length < 65_536 ? 4 : 10);
  header[0] = 0x80 | opcode;
  header[1] = body.length < 126 ? body.length : body.length < 65_536 ? 126 : 127;
  if (header.length === 4) header.writeUInt16BE(body.length, 2);
  if (header.length === 10) header.writeBigUInt64BE(BigInt(body.length), 2);
  if (!masked) return Buffer.concat([header, body]);
  header[1] |= 0x80;
  return Buffer.concat([header, Buffer.alloc(4), body]); // a mask of zeros changes nothing
}

export class Websocket {
  #socket;
  #received = Buffer.alloc(0);
  #silent = false;
  #closing = false;
  #wasClosed = false; // by the engine
  #onText;
  #onPong;

  /// `onText` gets each message, `onPong` each answer to a ping. `onEnd` hears that the connection is over, and whether a
  /// close frame came before.
  constructor(socket, request, { onText, onPong, onEnd }) {
    this.#socket = socket;
    this.#onText = onText;
    this.#onPong = onPong;
    socket.setNoDelay(true);
    socket.on('error', () => {});
    socket.on('close', () => onEnd(this.#wasClosed));
    socket.on('data', (bytes) => {
      this.#received = Buffer.concat([this.#received, bytes]);
      while (!this.#closing && this.#takeFrame());
    });
    socket.write(
      'HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n' +
        `Sec-WebSocket-Accept: ${acceptKey(request.headers['sec-websocket-key'])}\r\n\r\n`,
    );
  }

  sendText(text) {
    this.sendFrame(frameOf(opcodes.text, text));
  }

  sendFrame(frame) {
    if (!this.#silent && !this.#closing) this.#socket.write(frame);
  }

  /// Without a code the close frame is empty.
  close(code, reason = '') {
    const payload = Buffer.alloc(code ? 2 : 0);
    if (code) payload.writeUInt16BE(code);
    this.sendFrame(frameOf(opcodes.close, Buffer.concat([payload, Buffer.from(code ? reason : '')])));
    this.#closing = true;
    this.#socket.end();
    setTimeout(() => this.#socket.destroy(), 1000).unref();
  }

  /// From now on nothing is sent, not even an answer to a ping.
  fallSilent() {
    this.#silent = true;
  }

  /// From now on nothing is read, so that what the engine sends fills all buffers on the way.
  stopReading() {
    this.#socket.pause();
  }

  /// Breaks the connection without a word.
  cut() {
    this.#socket.destroy();
  }

  #takeFrame() {
    const bytes = this.#received;
    if (bytes.length < 2) return false;
    const [opcode, isMasked, short] = [bytes[0] & 0x0f, (bytes[1] & 0x80) !== 0, bytes[1] & 0x7f];
    const isControl = opcode >= 8;
    if ((bytes[0] & 0xf0) !== 0x80 || !isMasked) return this.#refuse(1002, 'a masked frame for each message');
    if (isControl ? short > 125 || !(opcode <= 10) : opcode !== opcodes.text) return this.#refuse(1003, 'only texts');

    const maskAt = short < 126 ? 2 : short === 126 ? 4 : 10;
    if (bytes.length < maskAt + 4) return false;
    const length = short < 126 ? short : short === 126 ? bytes.readUInt16BE(2) : Number(bytes.readBigUInt64BE(2));
    if (length > largest) return this.#refuse(1009, 'too long');
    const end = maskAt + 4 + length;
    if (bytes.length < end) return false;

    const payload = Buffer.from(bytes.subarray(maskAt + 4, end));
    for (let i = 0; i < length; ++i) payload[i] ^= bytes[maskAt + (i % 4)];
    this.#received = bytes.subarray(end);
    if (opcode === opcodes.text) this.#onText(payload.toString());
    if (opcode === opcodes.ping) this.sendFrame(frameOf(opcodes.pong, payload));
    if (opcode === opcodes.pong) this.#onPong(payload.toString());
    if (opcode === opcodes.close) {
      this.#wasClosed = true;
      this.close(length >= 2 ? payload.readUInt16BE() : undefined);
    }
    return true;
  }

  #refuse(code, reason) {
    console.error(`refused a frame: ${reason}`);
    this.close(code, reason);
    return false;
  }
}
