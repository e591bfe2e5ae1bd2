import { optionalAddress, optionalText, type Read, readAs, record } from '@/common/records/schema';
import { parseJson } from './json.pure';

/**
 * How a program on this computer finds the daemon: the content of `~/.brimlet/session.json`.
 * A POSIX socket needs no token (reaching it is the authorization); a Windows pipe and the
 * loopback fallback do.
 */
const SessionHandshake = record({
  workspaceId: optionalText(),
  defaultProjectId: optionalText(),
  socketPath: optionalText(),
  endpoint: optionalAddress(),
  token: optionalText(),
});
export type SessionHandshake = Read<typeof SessionHandshake>;

/** What the text of that file says. */
export const sessionIn = (text: string) => readAs(SessionHandshake, parseJson(text));

/** The project the user has open, as every window sees it. */
export interface ActiveScope {
  projectId: string | null;
  orgId: string | null;
  projectName: string | null;
}

export interface DaemonStatus {
  running: boolean;
  endpoint?: string;
  port?: number;
}
