import { recordOf } from '@/common/daemon/json.pure';
import { stateList } from '@/system/state-list';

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

interface OwnSession extends Session {
  stepId: string;
}

/** The session in which each step worked, unless another step has gone on in that since. They outlive the app, as steps do. */
const own = stateList('step-sessions.json', isOwnSession);

function isOwnSession(value: unknown): value is OwnSession {
  const { stepId, agentId, sessionId } = recordOf(value);
  return [stepId, agentId, sessionId].every((field) => typeof field === 'string');
}

/** For a step that is done again: what it has done already stands there, whoever works beside it. */
export const ownStepSession = (stepId: string, agentId: string) =>
  sessionFor(
    agentId,
    own.get().find((session) => session.stepId === stepId),
  );

/** No session is ever continued by two steps at once. */
export function takeStepSession(stepId: string, agentId: string, sessionId: string): void {
  const others = own.get().filter((other) => other.stepId !== stepId && other.sessionId !== sessionId);
  own.set([...others, { stepId, agentId, sessionId }].slice(-MAX_REMEMBERED));
}
