/** What can help when an app doesn't start. */
type PreviewRemedy = 'undo' | 'ask-agent';

export interface PreviewErrorHelp {
  message: string;
  remedies: readonly PreviewRemedy[];
  /** What the app itself said. */
  detail?: string;
}

const BROKEN_BUILD = /\bbuild (?:failed|error)|Module not found|MODULE_NOT_FOUND|Type ?error|SyntaxError/i;
/** A server that prints "Network: http://…" has no trouble with the network, nor has an app without its database. */
const UNREACHABLE = /ENOTFOUND|EAI_AGAIN|ECONNREFUSED (?!127\.|::1)\S|\bnetwork\b(?!:)|fetch failed/i;

/** Why an app doesn't start, for somebody who doesn't read error messages. */
export function explainPreviewError(said: string): PreviewErrorHelp {
  const [first = '', ...lines] = said.trim().split('\n');
  const detail = lines.join('\n').trim();
  if (!detail) return { message: first || 'Something went wrong.', remedies: [] };
  const message = first.replace(/ It said:$/, '');
  // It is known already what helps.
  if (message.endsWith('then try again.')) return { message, remedies: [], detail };
  if (BROKEN_BUILD.test(detail)) {
    return {
      message: 'The last change stopped the app from building.',
      remedies: ['undo', 'ask-agent'],
      detail,
    };
  }
  if (UNREACHABLE.test(detail)) {
    return { message: 'Couldn’t reach it — check you’re online, then try again.', remedies: [], detail };
  }
  return { message, remedies: ['ask-agent'], detail };
}
