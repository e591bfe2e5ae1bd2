import type { Socket } from 'node:net';

/**
 * The first words of a PostgreSQL connection. The embedded database asks nobody for a password, so this does:
 * it answers until the client has named the right one, and gives back the opening message for the database.
 */

const ENCRYPTION_ASKED = [80877103, 80877104];
const LONGEST = 10_000;

const message = (type: string, body: Buffer) => {
  const length = Buffer.alloc(4);
  length.writeUInt32BE(body.length + 4);
  return Buffer.concat([Buffer.from(type), length, body]);
};

const ASK_PASSWORD = message('R', Buffer.from([0, 0, 0, 3]));
const REFUSED = message(
  'E',
  Buffer.from('SFATAL\0VFATAL\0C28P01\0Mpassword authentication failed for user "postgres"\0\0'),
);

/** Reads whole messages from a socket, which may deliver them in pieces. */
function reader(socket: Socket) {
  let held = Buffer.alloc(0);
  return {
    async take(lengthAt: number): Promise<Buffer | null> {
      while (held.length < lengthAt + 4 || held.length < lengthAt + held.readUInt32BE(lengthAt)) {
        if (held.length > LONGEST) return null;
        const more = await nextPiece(socket);
        if (!more) return null;
        held = Buffer.concat([held, more]);
      }
      const end = lengthAt + held.readUInt32BE(lengthAt);
      const taken = held.subarray(0, end);
      held = held.subarray(end);
      return taken;
    },
    rest: () => held,
  };
}

function nextPiece(socket: Socket): Promise<Buffer | null> {
  return new Promise((done) => {
    const finish = (piece: Buffer | null) => {
      socket.off('data', finish).off('close', ended);
      socket.pause();
      done(piece);
    };
    const ended = () => finish(null);
    socket.on('data', finish).once('close', ended);
    socket.resume();
  });
}

export async function greet(socket: Socket, isRight: (password: string) => boolean): Promise<Buffer | null> {
  const read = reader(socket);
  let start = await read.take(0);
  while (start && ENCRYPTION_ASKED.includes(start.readUInt32BE(4))) {
    socket.write('N');
    start = await read.take(0);
  }
  if (!start) return null;
  socket.write(ASK_PASSWORD);
  const answer = await read.take(1);
  const password = answer?.subarray(5, -1).toString() ?? '';
  if (answer?.[0] !== 'p'.charCodeAt(0) || !isRight(password)) {
    socket.end(REFUSED);
    return null;
  }
  return Buffer.concat([start, read.rest()]);
}
