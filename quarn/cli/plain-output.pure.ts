import { stripAnsi } from '@/common/text/terminal-text.pure';

export { stripAnsi };

/**
 * Asks a child for output without colours. `FORCE_COLOR` is set as well, because a package manager's
 * script may have left one that children inherit.
 */
export const PLAIN_OUTPUT_ENV = { NO_COLOR: '1', FORCE_COLOR: '0', TERM: 'dumb' } as const;

/** The backend refuses the whole report of this machine's agents when one version is longer. */
const MAX_VERSION_LENGTH = 64;

/** The version in what a tool printed: its first line that says anything, which may end as a sentence. */
export function readVersion(output: string): string | undefined {
  const line = stripAnsi(output)
    .split('\n')
    .map((text) => text.trim())
    .find((text) => text !== '');
  return line?.replace(/\.$/, '').slice(0, MAX_VERSION_LENGTH);
}
