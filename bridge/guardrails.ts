/**
 * Stops a command that destroys what nobody can bring back, whoever asked for it and whoever allowed it. This helps
 * against accidents, not against somebody who hides a command: there the owner's approval stands. So it names few
 * things, and none that ordinary work needs.
 */
export type GuardrailVerdict = { blocked: false } | { blocked: true; rule: string; reason: string };

interface Rule {
  rule: string;
  reason: string;
  matches(text: string): boolean;
}

const by = (pattern: RegExp) => (text: string) => pattern.test(text);

const DESTRUCTIVE: readonly Rule[] = [
  {
    rule: 'rm-rf-broad',
    reason: 'recursive force-delete of a broad path (rm -rf on / ~ $HOME .. /*)',
    matches: isRmRfBroad,
  },
  {
    rule: 'git-reset-hard',
    reason: 'git reset --hard (discards uncommitted work irreversibly)',
    matches: by(/\bgit\s+reset\s+--hard\b/),
  },
  {
    rule: 'git-clean-force',
    reason: 'git clean -fd (deletes untracked files irreversibly)',
    matches: isGitCleanForceDirs,
  },
  {
    rule: 'pipe-to-shell',
    reason: 'piping a downloaded script straight into a shell (curl | sh)',
    matches: (text) =>
      inOneLine(
        text.replace(/\|\s+/g, '|'),
        /\b(?:curl|wget)\b/,
        /\|(?:sudo\s+(?:-\w+\s+)*)?(?:sh|bash|zsh)\b/,
      ),
  },
  { rule: 'mkfs', reason: 'formatting a filesystem (mkfs)', matches: by(/\bmkfs(?:\.\w+)?\s/) },
  {
    rule: 'dd-to-device',
    reason: 'writing raw to a device (dd of=/dev/...)',
    matches: (text) => inOneLine(text, /\bdd\b/, /\bof=\/dev\//),
  },
  {
    rule: 'chmod-777-root',
    reason: 'chmod -R 777 / (destroys permissions system-wide)',
    matches: by(/\bchmod\s+-R\s+777\s+\/(?:\s|$)/),
  },
  { rule: 'fork-bomb', reason: 'fork bomb', matches: by(/:\(\)\s*\{\s*:\s*\|\s*:\s*&\s*\}\s*;\s*:/) },
  {
    rule: 'drizzle-push',
    reason: 'drizzle-kit push (silently drops removed columns — use migrations)',
    matches: by(/\bdrizzle-kit\s+push\b/),
  },
];

/** Only what names one of these talks to a database; elsewhere the same words are prose. */
const DB_CLIENT = /\b(?:psql|mysql|mariadb|sqlite3|mongo|mongosh|drizzle-kit|prisma\s+db\s+execute)\b/i;

const SQL_DESTRUCTIVE: readonly Rule[] = [
  {
    rule: 'sql-drop',
    reason: 'DROP DATABASE/TABLE/SCHEMA',
    matches: by(/\bdrop\s+(?:database|table|schema)\b/i),
  },
  { rule: 'sql-truncate', reason: 'TRUNCATE', matches: by(/\btruncate\s+\w/i) },
  {
    rule: 'sql-delete-no-where',
    reason: 'DELETE FROM without a WHERE clause',
    // Statement by statement: the condition of one protects no other.
    matches: (text) =>
      text
        .split(';')
        .some((statement) => /\bdelete\s+from\b/i.test(statement) && !/\bwhere\b/i.test(statement)),
  },
];

/** Judges a command line, or the source of a script, exactly as it will run. */
export function checkCommand(fullCommand: string | undefined): GuardrailVerdict {
  const text = (fullCommand ?? '')
    .replace(/\\\r?\n/g, ' ')
    // Quotes don't change what a command destroys, nor does the string of a script that holds it.
    .replace(/["'`]/g, ' ')
    .replace(/\bgit(?:\s+(?:-[Cc]\s+\S+|--[\w-]+=\S+))+(?=\s)/g, 'git');
  const rules = DB_CLIENT.test(text) ? [...DESTRUCTIVE, ...SQL_DESTRUCTIVE] : DESTRUCTIVE;
  const found = rules.find(({ matches }) => matches(text));
  return found ? { blocked: true, rule: found.rule, reason: found.reason } : { blocked: false };
}

/** From the first match of `start` to the end of each single command in the text. */
const commandsFrom = (text: string, start: RegExp) =>
  text.split(/[\n|;&]/).flatMap((command) => {
    const at = command.search(start);
    return at < 0 ? [] : [command.slice(at)];
  });

const inOneLine = (text: string, first: RegExp, then: RegExp) =>
  text.split('\n').some((line) => {
    const at = line.search(first);
    return at >= 0 && then.test(line.slice(at));
  });

const CLUSTER = /^-[a-z]+$/i;

const hasFlag = (words: string[], letter: string, long: string) =>
  words.some((word) => word === long || (CLUSTER.test(word) && word.toLowerCase().includes(letter)));

function isRmRfBroad(text: string): boolean {
  return commandsFrom(text, /\brm\b/).some((command) => {
    const words = command.split(/\s+/);
    return (
      hasFlag(words, 'r', '--recursive') &&
      hasFlag(words, 'f', '--force') &&
      /\s(?:\/|~|\$HOME|\$\{HOME\}|\.\.)(?:[\s/*]|$)/.test(command)
    );
  });
}

function isGitCleanForceDirs(text: string): boolean {
  return commandsFrom(text, /\bgit\s+clean\b/).some((command) => {
    const words = command.split(/\s+/).slice(2);
    return hasFlag(words, 'f', '--force') && words.some((word) => CLUSTER.test(word) && word.includes('d'));
  });
}
