/// Waits until the server listens. Here anybody can sign in as anybody, so it hears nobody but this computer.
export const listen = (server, port) =>
  new Promise((resolve, reject) => {
    server.on('connection', (socket) => socket.remoteAddress === socket.localAddress || socket.destroy());
    server.on('error', reject).listen(port, () => resolve(port));
  });
