import { readFileSync } from 'node:fs';
import { type RequestOptions, request } from 'node:http';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { DataEnvelope, ErrorEnvelope } from '@/common/daemon/envelope';
import { parseRecord } from '@/common/daemon/json.pure';
import { type SessionHandshake, sessionIn } from '@/common/daemon/session';
import { failureInWords } from '@/common/text/error-message.pure';
import { type CommandQuery, CommandRefusal, type Daemon, notUnderstood } from './command';
import type { CallerPlace } from './place';

/** Nobody is behind the door. */
class Shut extends CommandRefusal {}

const notRunning = () =>
  new Shut('not_connected', 'Brimlet is not running on this computer. Open the app, then try again.');

/** It may have done what it was asked: nobody else is asked for the same. */
const brokenOff = () =>
  new CommandRefusal(
    'not_connected',
    'Brimlet closed before it had answered. Open the app, and look whether it was done before you try again.',
  );

/** Agents that may only read are kept off every connection. */
const shutOut = () =>
  new CommandRefusal(
    'not_connected',
    'This shell may not connect to Brimlet: go on without the brimlet command.',
  );

/** How the running app can be reached, as it left it in the user's folder. */
export function readSession(): SessionHandshake | undefined {
  try {
    return sessionIn(readFileSync(join(homedir(), '.brimlet', 'session.json'), 'utf8'));
  } catch {
    return undefined;
  }
}

export function connect(session: SessionHandshake | undefined, place: CallerPlace): Daemon {
  const call = async <T>(method: string, path: string, body?: object): Promise<T> => {
    const text = body && JSON.stringify(body);
    const answer = await knock(
      doorsOf(session),
      {
        method,
        path: `/v1${path}`,
        // A kept connection would keep the tool running after its answer.
        agent: false,
        headers: {
          accept: 'application/json',
          ...(session?.token && { authorization: `Bearer ${session.token}` }),
          ...(place.cwd && { 'x-brimlet-cwd': encodeURIComponent(place.cwd) }),
          ...(place.runId && { 'x-brimlet-run-id': place.runId }),
          ...(text && { 'content-type': 'application/json', 'content-length': Buffer.byteLength(text) }),
        },
      },
      text,
    );
    return readAnswer<T>(answer);
  };
  return {
    get: (path: string, query: CommandQuery = {}) => call('GET', path + queryText(query)),
    post: (path: string, body: object = {}) => call('POST', path, body),
    put: (path: string, body: object) => call('PUT', path, body),
    patch: (path: string, body: object) => call('PATCH', path, body),
    remove: (path: string, query: CommandQuery = {}) => call('DELETE', path + queryText(query)),
  } as Daemon;
}

function queryText(query: CommandQuery): string {
  const given = Object.entries(query).filter((entry): entry is [string, string] => entry[1] !== undefined);
  return given.length > 0 ? `?${new URLSearchParams(given)}` : '';
}

function addressOf(endpoint: string): RequestOptions {
  const { hostname, port } = new URL(endpoint);
  return { host: hostname, port };
}

/**
 * A second Brimlet, as developers start it, leaves its own door behind in the file, or takes the file with it: the first
 * one's is still open.
 */
function doorsOf(session: SessionHandshake | undefined): RequestOptions[] {
  const usual = join(homedir(), '.brimlet', 'quarn.sock');
  const { socketPath, endpoint } = session ?? {};
  return [
    ...(socketPath ? [{ socketPath }] : endpoint ? [addressOf(endpoint)] : []),
    ...(socketPath === usual || process.platform === 'win32' ? [] : [{ socketPath: usual }]),
  ];
}

async function knock(
  [door, ...others]: readonly RequestOptions[],
  options: RequestOptions,
  body: string | undefined,
): Promise<string> {
  if (!door) throw notRunning();
  try {
    return await send({ ...door, ...options }, body);
  } catch (error) {
    if (!(error instanceof Shut) || others.length === 0) throw error;
    return knock(others, options, body);
  }
}

/** There is no time limit: a question to the owner is answered when the owner has time. */
function send(options: RequestOptions, body: string | undefined): Promise<string> {
  return new Promise((done, fail) => {
    const sent = request(options, (response) => {
      let text = '';
      response.setEncoding('utf8');
      response.on('data', (part) => {
        text += part;
      });
      response.on('end', () => done(text));
      response.on('error', () => fail(brokenOff()));
    });
    let isOpen = false;
    sent.on('socket', (socket) =>
      socket.once('connect', () => {
        isOpen = true;
      }),
    );
    sent.on('error', ({ code }: NodeJS.ErrnoException) =>
      fail(isOpen ? brokenOff() : code === 'EPERM' || code === 'EACCES' ? shutOut() : notRunning()),
    );
    sent.end(body);
  });
}

function readAnswer<T>(text: string): T {
  const answer = parseRecord(text) as DataEnvelope<T> | ErrorEnvelope | undefined;
  if (!answer) throw notUnderstood();
  if ('data' in answer) return answer.data;
  const { code, message, status, details } = answer.error;
  throw new CommandRefusal(code, failureInWords(message), status, details);
}
