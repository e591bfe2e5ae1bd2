/**
 * What the last step of a chain knew. A step that follows alone, in the same role and folder, goes on in the agent's own
 * session in place of reading the project anew. A session that is gone costs one more try, no more.
 */
interface Session {
  agentId: string;
  sessionId: string;
}

const MAX_REMEMBERED = 200;

/** The chain that was used last is at the end. */
const chains = new Map<string, Session>();

export const stepSessionKey = (taskId: string, role: string | null | undefined, cwd: string) =>
  JSON.stringify([taskId, role ?? '', cwd]);

export function rememberStepSession(key: string, agentId: string, sessionId: string): void {
  chains.delete(key);
  chains.set(key, { agentId, sessionId });
  const [oldest] = chains.keys();
  if (chains.size > MAX_REMEMBERED && oldest !== undefined) chains.delete(oldest);
}

/** Nothing for another agent: to it the session means nothing. */
export function resumableStepSession(key: string, agentId: string | undefined): string | undefined {
  const session = chains.get(key);
  return agentId && session?.agentId === agentId ? session.sessionId : undefined;
}
