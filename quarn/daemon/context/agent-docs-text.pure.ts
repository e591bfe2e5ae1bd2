/*
 * Builds the Markdown that an agent reads first in an app's folder. Facts about the one app are
 * joined with the contract for its kind and with fixed blocks of rules, and nothing is read from
 * or written to disk here. `writeAgentDocs` hands the result to `writeGenerated`, which compares
 * it with the file in the folder. Changing a single word here therefore renews that file in each
 * folder where it is still unedited, the next time its docs are brought up to date. The fixed
 * blocks are put together once, when the module loads.
 */
import { onceBuilt } from '@/common/workspace/coming-commands';
import { appContract } from '@/quarn/cli/prompt-blocks/apps';

/**
 * `ensureAgentDocsWithContext` fills this from the cloud first, then from the marker in the
 * folder, then with fallbacks, so the three required fields have a value even offline.
 */
export interface AgentDocsContext {
  appName: string;
  /**
   * Printed beside the name and also passed to `appContract`, so it does more than label the app.
   * It is `web` when neither the cloud nor the files tell the kind.
   */
  appType: string;
  /**
   * Somebody's own text, or the first eight characters of the project's id when no name is known:
   * `0123456789` is shown as `01234567`.
   */
  projectName: string;
  /**
   * Left out when unknown. The stack line then points to `package.json`, and the contract is
   * chosen without it.
   */
  framework?: string;
}

/** What an agent reads first in an app's folder: which app it is, what the project has already, and what to leave alone. */
export function renderAppAgentsMd({ appName, appType, projectName, framework }: AgentDocsContext): string {
  // Each entry ends up as a block of its own with a blank line after it, which keeps headings,
  // lists and the table apart in Markdown. The infrastructure rules pass through `list` and form
  // one block, while the other constants are spread, so each of their entries is a paragraph. The
  // filter keeps a missing contract from leaving a gap.
  return [
    `# ${oneLine(appName)}`,
    'This is a Brimlet app. Brimlet wrote this file and keeps it current until somebody changes it. From the first edit on Brimlet leaves it alone, and it belongs to whoever edited it.',
    '## What this is',
    list(
      `**App:** ${oneLine(appName)} (${appType})`,
      `**Project:** ${oneLine(projectName)}`,
      `**Stack:** ${framework || 'see package.json'}`,
    ),
    "This folder is one app. The project may hold others (a storefront, a backend, a scheduled job), which share the project's database, storage and sign-in. Each has a folder and a repository of its own: what lies outside this folder is not yours to edit, unless your task is about that app too.",
    appContract(appType, framework),
    '## Infrastructure is provisioned, not invented',
    list(...INFRASTRUCTURE),
    '## Configuration',
    ...CONFIGURATION,
    '## Version control belongs to Brimlet',
    ...VERSION_CONTROL,
    ...BEFORE_DONE,
  ]
    .filter(Boolean)
    .join('\n\n');
}

/**
 * `CONFIGURATION` and `VERSION_CONTROL` call this while the module loads, so it has to stay above
 * them: a `const` used before its line has run throws. Two lines `a` and `b` give `- a` and `- b`
 * directly below each other.
 */
const list = (...lines: string[]) =>
  lines
    .filter(Boolean)
    .map((line) => `- ${line}`)
    .join('\n');

/** A name is somebody's text, and must not begin a heading of its own. */
const oneLine = (text: string) => text.replace(/\s+/g, ' ').trim();

const INFRASTRUCTURE = [
  'The project already owns a Postgres database, file storage and sign-in, provisioned and paid for. They are the default for every app. Never replace them on your own judgement: no SQLite file, no second ORM pointed elsewhere, no session table written by hand, no bucket of your own.',
  'The owner may choose something else, such as their own S3, Cloudinary, Supabase or Firebase. Then build that properly. What is not allowed is to decide it for them, or to drift into it. When you see a real reason to go outside, say so, let the owner answer, and record the decision with `brimlet decision create`, so that the next agent does not reverse it.',
  onceBuilt(
    'storage',
    `Media (generated art, product photos, PDFs, exports, uploads) goes to the storage, with \`brimlet storage put\`${onceBuilt('@brimlet/app', ' or from code with `brimlet.storage`')}, and is used by the address that gives. Never save it into this folder: files here are committed to the app's repository, ride in every deploy (25 MB at most), can't change without one, and never show on the owner's Files screen. Only a logo, favicon or icon that the build takes in belongs here.`,
  ),
  `${onceBuilt(
    'db',
    'Provisioning and inspecting all of this goes through the `brimlet` command (`brimlet db create`, `brimlet db tables`, `brimlet storage create`, `brimlet auth enable`)',
    "The project's own tasks, records and approvals are reached with the `brimlet` command",
  )}: \`.claude/skills/brimlet/SKILL.md\`.`,
  onceBuilt(
    '@brimlet/app',
    'Using it from the code of the app goes through `@brimlet/app`: `.claude/skills/brimlet-sdk/SKILL.md`.',
    'Server code finds the address of the database in `DATABASE_URL`. Give values to SQL as parameters, never as text.',
  ),
  'Building or changing an AI agent (an `ai-agent` app) uses Qel. Its folder layout is its configuration, and is what Brimlet reads to show the owner what the agent can do: `.claude/skills/qel/SKILL.md`.',
  'Read the one of these files that fits before you reach for `curl` or write a client. Each is a signpost, not the manual: `brimlet help` lists the guides, `brimlet <command> --help` gives the exact options. Read only what you are pointed to.',
];

/**
 * The nested `list` is a single entry, so its two bullets stay together below the sentence that
 * introduces them.
 */
const CONFIGURATION = [
  'Environment variables have two sources, and you edit neither by hand:',
  list(
    'the cloud (production and preview): set in Brimlet under Build, "Keys & secrets", and deployed with the app;',
    'this computer: the `.env` files in this folder, set on the same screen under "On this computer". Saving there restarts the dev server.',
  ),
  `\`.env.local\` is ignored by git. Never commit a secret and never show one in the conversation. The owner enters values on that screen, without you reading them.`,
];

/**
 * The rows of the table are joined with single line breaks into one entry. As separate entries
 * they would get blank lines between them and no longer form a table.
 */
const VERSION_CONTROL = [
  "This folder is a git repository whose history belongs to Brimlet. It has no remote: code reaches Brimlet through Brimlet's own interface, not through git.",
  "The only git you may run is Brimlet's: it is the first on your PATH and set up for this folder. Never another git by its path, never `git config --global`, never `--author`, never `git -C` outside this folder. Git is there also where the owner never installed one, so never ask them to.",
  'Reading is fine: `git log`, `git diff`, `git show`, `git status`. `brimlet versions` lists what the owner sees: the deploys, and which one is live where. Leave alone whatever writes:',
  [
    '| instead of | run |',
    '|---|---|',
    '| `git stash`, `git commit` | `brimlet checkpoint "what you are about to try"` |',
    '| `git reset --hard`, `git checkout .` | `brimlet restore` |',
    '| `git pull`, `git push` | `brimlet sync` |',
  ].join('\n'),
  '`brimlet restore --list` lists the points you can go back to. Going back saves the present state first, so nothing is lost.',
  'The whole guide is `brimlet help version-control`.',
  'Why:',
  list(
    'A stash loses work: Brimlet publishes what is on disk, and when a run is stopped between stash and pop, the work is gone.',
    "Push, pull, fetch, clone and remote have no remote here, and would use the owner's own git credentials. Code ships with `brimlet deploy`.",
    "Commit, reset, branch checkout, rebase and merge over Brimlet's history make the next sync conflict.",
    'Repositories of the owner outside this folder stay out of the work: not read, no git in them, no code taken from them unless the owner pasted it.',
  ),
];

/**
 * Brings its own heading, unlike the blocks above, whose headings stand in `renderAppAgentsMd`.
 */
const BEFORE_DONE = [
  '## Before you call it done',
  `Run \`brimlet verify --json\`, which runs the project's typecheck, lint and build. A green result is the bar for done, not your own reading of the diff. Where your task leaves it to you how much to check, go by your task.`,
];
