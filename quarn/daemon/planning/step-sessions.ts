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
export const resumableStepSession = (key: string, agentId: string | undefined) =>
  sessionFor(agentId, chains.get(key));

const sessionFor = (agentId: string | undefined, session: Session | undefined): string | undefined =>
  agentId && session?.agentId === agentId ? session.sessionId : undefined;

/** By step: the session in which it worked, unless another step has gone on in that since. */
const own = new Map<string, Session>();

/** For a step that is done again: what it has done already stands there, whoever works beside it. */
export const ownStepSession = (stepId: string, agentId: string) => sessionFor(agentId, own.get(stepId));

/** No session is ever continued by two steps at once. */
export function takeStepSession(stepId: string, agentId: string, sessionId: string): void {
  for (const [id, session] of own) if (session.sessionId === sessionId) own.delete(id);
  own.set(stepId, { agentId, sessionId });
  const [oldest] = own.keys();
  if (own.size > MAX_REMEMBERED && oldest !== undefined) own.delete(oldest);
}
