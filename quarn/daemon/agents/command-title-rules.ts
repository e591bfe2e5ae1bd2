/*
 * Turns the words of one shell command into a short title in plain language. vocabularyTitle looks
 * the program up in a table whose rows hold either a fixed title or a function that reads the
 * arguments. Functions for programs that start other programs drop their own words and call
 * vocabularyTitle again with the rest, so a title can come from several steps in. An undefined
 * result means that the vocabulary has no title, and the caller picks another. The tables are
 * built once at load and are only read afterwards.
 */
import { AGENT_TOOLS } from '@/common/agents/tools';
import { toolkitOfActionSlug } from '@/common/connections/toolkits.pure';
import { ENV_ASSIGNMENT } from '@/common/steps/shell-words.pure';
import {
  ASKS_OWNER,
  base,
  describeAppAction,
  describeDaemonPath,
  describeToolName,
  short,
} from './step-language.pure';

/**
 * What a program did, by its name and arguments. A title may carry a file's or a script's name, never
 * another piece of the command. No answer leaves the title to the agent's own description.
 */
type ProgramTitle = string | ((args: readonly string[], program: string) => string | undefined);

/**
 * Accepts both kinds of slash, and matches only where the path ends in this file.
 */
const SESSION_FILE = /[/\\]\.brimlet[/\\]session\.json$/;

/** The title of one command without wrappers, or nothing when the vocabulary has none. */
export function vocabularyTitle([program, ...args]: readonly string[]): string | undefined {
  if (program === undefined) return undefined;
  // This comes before the program lookup, so `cat ~/.brimlet/session.json` is titled as a
  // connection check and not as reading a file.
  if (args.some((arg) => SESSION_FILE.test(arg))) return 'Check the Brimlet connection';
  // The table's names are lower case and have no Windows ending, so `npm.cmd` and `NPM` both have
  // to become "npm". The functions receive this cleaned name too.
  const name = base(program)
    .replace(/\.(exe|cmd|bat)$/i, '')
    .toLowerCase();
  const title = PROGRAMS.get(name);
  return typeof title === 'function' ? title(args, name) : title;
}

/** The arguments that are neither options nor redirections. */
function plainArgs(args: readonly string[], valueFlags = /^$/): string[] {
  const plain: string[] = [];
  for (let i = 0; i < args.length; i++) {
    const arg = args[i] ?? '';
    // A value-taking option or a bare redirection such as `2>` also uses up the following word.
    // Options and redirections with the target attached, such as `2>&1`, are dropped alone. With
    // PACKAGE_FLAGS, `--dir web run build` leaves "run" and "build".
    if (valueFlags.test(arg) || /^[\d&]?[<>]{1,3}$/.test(arg)) i++;
    else if (!/^-|^[\d&]?[<>]/.test(arg)) plain.push(arg);
  }
  return plain;
}

/** The file a command writes its output into. */
function outputFile(args: readonly string[]): string | undefined {
  // Only standard output counts: `>`, `>>` and `1>` match, while `2>` does not, since an error log
  // isn't what the command was meant to save.
  const at = args.findIndex((arg) => /^1?>>?/.test(arg));
  // With `>out.txt` the name is what remains after the operator; with `> out.txt` nothing remains,
  // and the next word is taken.
  const file = at < 0 ? undefined : (args[at] ?? '').replace(/^1?>>?/, '') || args[at + 1];
  // Discarded output and a copy to another descriptor, such as `>&2`, are not files, so the
  // command keeps the title it would have without them.
  return file && file !== '/dev/null' && !file.startsWith('&') ? file : undefined;
}

/** A file's name where it looks like one; a variable or a substitution would show the command. */
function withFile(verb: string, path: string | undefined): string {
  const name = path === undefined ? '' : short(base(path));
  // The name must begin with a letter, digit, dot or underscore, so `$OUT` becomes "a file".
  // Digits alone are refused as well: in `head -n 20` the 20 is left over as a plain argument and
  // is a count.
  return /^[\p{L}\p{N}._][\p{L}\p{N}._@+()[\] …-]*$/u.test(name) && !/^\d+$/.test(name)
    ? `${verb} ${name}`
    : `${verb} a file`;
}

const reads = (args: readonly string[]): string => {
  const written = outputFile(args);
  // The last plain argument is used because a filter or a count comes before the file, as in `jq
  // .name package.json`. A redirection changes the meaning from reading to saving.
  return written ? withFile('Save', written) : withFile('Read', plainArgs(args).at(-1));
};

const writesText = (args: readonly string[]): string => {
  const written = outputFile(args);
  return written ? withFile('Save', written) : 'Print a message';
};

/** Whether a text tool changes its input file in place of printing the result. */
function editsTextInPlace(program: string, argv: readonly string[]): boolean {
  if (program === 'sed') {
    // Besides the long form, this accepts a group of short options that ends in i, with or without
    // a backup suffix: `-i`, `-ni` and `-i.bak` all count.
    return argv.some((arg) => /^--in-place(=|$)/.test(arg) || /^-[a-z]*i(\..*)?$/i.test(arg));
  }
  // For awk, editing in place is an extension loaded by `-i inplace`, so the word counts only
  // directly after that option.
  return argv.some((arg, i) => arg === 'inplace' && /^(-i|--include)$/.test(argv[i - 1] ?? ''));
}

const textTool: ProgramTitle = (args, program) => {
  // Checked first because an in-place edit changes its input, whatever else the command prints or
  // redirects.
  if (editsTextInPlace(program === 'sed' ? 'sed' : 'awk', args)) return 'Update text in a file';
  const written = outputFile(args);
  if (written) return withFile('Save', written);
  // The first one is the tool's own script, unless an option brought that.
  const [script, ...files] = plainArgs(args);
  const hasScriptOption = args.some((arg) => /^(-e|-f|--expression|--file)/.test(arg));
  // In `sed s/a/b/ notes.txt` the first plain word is the script and the last is the file. With
  // `sed --expression=s/a/b/ notes.txt` the only plain word is the file, so it may be used. When
  // `sed s/a/b/` stands alone, the script is not passed off as a file name.
  return withFile('Read', files.at(-1) ?? (hasScriptOption ? script : undefined));
};

/**
 * The first matching row wins. The patterns are tied to the start only, so `build:web` and
 * `test-unit` are recognized, while `prebuild` is not.
 */
const SCRIPTS: readonly (readonly [RegExp, string])[] = [
  [/^build/, 'Build the app'],
  [/^(test|e2e|unit|coverage)/, 'Run the tests'],
  [/^(lint|format|prettier|style)/, 'Check the code style'],
  [/^(type-?check|tsc|check|verify|validate)/, 'Check the code'],
  [/^(dev|start|serve|preview|watch)/, 'Start the app'],
  [/^(deploy|release|publish)/, 'Deploy the app'],
  [/^(db|migrat|prisma|drizzle)/, 'Update the database'],
  [/^(install|postinstall|setup|bootstrap)/, 'Install packages'],
];

function scriptTitle(script: string | undefined): string | undefined {
  if (!script) return undefined;
  const known = SCRIPTS.find(([pattern]) => pattern.test(script))?.[1];
  // An unlisted name is shown only if it looks like a script's name: `seed:demo` gives "Run the
  // seed:demo script", while `$TASK` gives no title.
  return known ?? (/^[a-z][\w:.-]{0,40}$/i.test(script) ? `Run the ${script} script` : undefined);
}

/** Build tools name what they do as scripts are named. */
const buildTool: ProgramTitle = ([task = 'build']) => SCRIPTS.find(([pattern]) => pattern.test(task))?.[1];

/** `env A=1 node app.js` runs a program; alone it shows the environment. */
const env: ProgramTitle = (args) => {
  // The program starts at the first word that is neither an option nor an assignment. Passing on
  // only the words from there makes the list shorter each time, so nested calls come to an end.
  const at = args.findIndex((arg) => !arg.startsWith('-') && !ENV_ASSIGNMENT.test(arg));
  return at < 0 ? 'Check the tools on this computer' : vocabularyTitle(args.slice(at));
};

/**
 * `uv run pytest -q` is titled by what it runs, here "Run the tests"; every other verb counts as
 * installing.
 */
const pythonManager: ProgramTitle = ([verb, ...rest], program) =>
  verb === 'run' ? packageRunner(rest, program) : 'Install packages';

/**
 * Options whose value is the next word. Written with an equals sign, as in `--filter=web`, they
 * don't match here and are dropped as a single word.
 */
const PACKAGE_FLAGS = /^(--prefix|--dir|--cwd|--filter|--workspace|-[CFw])$/;

const packageManager: ProgramTitle = (args, program) => {
  // Without the flag list, `pnpm --dir web run build` would take "web" for the verb.
  const [verb, ...rest] = plainArgs(args, PACKAGE_FLAGS);
  // Yarn on its own installs; for the other managers a bare call gets no title.
  if (verb === undefined) return program === 'yarn' ? 'Install packages' : undefined;
  if (/^(i|ci|install|add)$/.test(verb)) return 'Install packages';
  if (/^(un|uninstall|rm|remove)$/.test(verb)) return 'Remove a package';
  if (/^(up|update|upgrade|outdated)$/.test(verb)) return 'Check the packages for updates';
  if (/^(init|create)$/.test(verb)) return 'Set up a new project';
  // The slice is taken from the original arguments, not the plain ones, so the started program
  // keeps its options: `npm exec vitest --run` passes on "vitest" and "--run".
  if (/^(exec|x|dlx)$/.test(verb)) return vocabularyTitle(args.slice(args.indexOf(rest[0] ?? '')));
  // `bun run server.ts` runs a file and is titled like an interpreter's call, while `npm run
  // build` names an entry in the project's scripts.
  if (/^(run|run-script)$/.test(verb))
    return /\.[cm]?[jt]sx?$/.test(rest[0] ?? '') ? runs(rest, program) : scriptTitle(rest[0]);
  // Only npm insists on "run" in front of a script of one's own.
  return program !== 'npm' || /^(t|tst|test|start)$/.test(verb) ? scriptTitle(verb) : undefined;
};

function packageRunner(args: readonly string[], _program: string): string | undefined {
  // Options of the runner itself are skipped, so `npx --yes eslint .` is looked up as "eslint" and
  // gives "Check the code style".
  const at = args.findIndex((arg) => !arg.startsWith('-'));
  return at < 0 ? undefined : vocabularyTitle(args.slice(at));
}

/** Interpreters: the script they run is worth naming, inline code is not. */
const runs = (args: readonly string[], program: string): string | undefined => {
  const language = /^py|^python/.test(program) ? 'a Python script' : 'a script';
  // Without `-m`, indexOf gives -1 and this reads the first argument, so the value means something
  // only together with the includes check that follows.
  const module = args[args.indexOf('-m') + 1];
  if (args.includes('-m') && module)
    return vocabularyTitle([module, ...args.slice(args.indexOf(module) + 1)]) ?? `Run ${language}`;
  // Must come before the search for a script, which would otherwise take the inline code for a
  // file name.
  if (args.some((arg) => /^(-c|-e|-p|--eval|--print)$/.test(arg))) return `Run ${language}`;
  if (args.includes('--test')) return 'Run the tests';
  // `deno run main.ts` has its verb in front of the file, so that word is passed over.
  const script = plainArgs(args).find((arg) => arg !== 'run');
  const title = withFile('Run', script);
  // "Run a file" is what withFile answers when it has no name fit to show; naming the language
  // says more, so `python3 $SCRIPT` becomes "Run a Python script".
  return title === 'Run a file' ? `Run ${language}` : title;
};

/**
 * A key may list several subcommands separated by spaces, which titles splits. That function is a
 * hoisted declaration, so it can be called here above its own place.
 */
const GIT: ReadonlyMap<string, string> = titles({
  status: 'Check what changed',
  'diff show blame': 'Look at the changes',
  'log shortlog reflog': 'Look at the version history',
  add: 'Choose the changes to save',
  commit: 'Save the changes to version history',
  push: 'Upload the changes',
  'pull fetch': 'Get the latest changes',
  clone: 'Get a copy of a project',
  'checkout switch': 'Switch to another version',
  'branch tag': 'Check the versions',
  'merge rebase cherry-pick': 'Bring changes together',
  'restore reset revert': 'Undo changes',
  stash: 'Set the changes aside',
  'rm mv': 'Tidy up files',
  init: 'Start a version history',
});

/**
 * These options take the next word, so `git -C web status` is read as "status". A missing or
 * unlisted subcommand gets the general title, so git never falls through to the agent's
 * description.
 */
const git: ProgramTitle = (args) =>
  GIT.get(plainArgs(args, /^(-C|-c|--git-dir|--work-tree)$/)[0] ?? '') ?? 'Work with version history';

/**
 * The scheme is optional. An address that begins with a shell variable, such as `$BASE/v1/tasks`,
 * counts as this computer too.
 */
const LOOPBACK = /^(https?:\/\/)?(localhost|127\.\d+\.\d+\.\d+|\[::1\]|\$)/i;

const curl: ProgramTitle = (args) => {
  const sends = args.some((arg) => /^(-d|--data|--json|-F|--form|-T|--upload-file)/.test(arg));
  // Over a Unix socket the host in the address doesn't say where the request goes, so this stands
  // in for the loopback test.
  const local = args.some((arg) => arg.startsWith('--unix-socket'));
  // The daemon's path, in an address of this computer; another company's API may have a /v1/ too.
  const address = args.find((arg) => /^[^\s{]*\/v1\//.test(arg) && (local || LOOPBACK.test(arg)));
  // The search allows no space or brace before "/v1/", which keeps a JSON body from passing as the
  // address. Once an address is found its answer is final, even when it is no title.
  if (address) {
    const at = args.findIndex((arg) => /^(-X|--request)/.test(arg));
    // Handles `-XPOST`, `--request=PUT` and `-X DELETE`; in the last, nothing remains of the
    // option, so the next word is used. Without the option, the method follows from whether a body
    // is sent.
    const method = at < 0 ? undefined : (args[at] ?? '').replace(/^(-X|--request=?)/, '') || args[at + 1];
    return describeDaemonPath(address, method ?? (sends ? 'POST' : 'GET')) ?? undefined;
  }
  if (args.some((arg) => LOOPBACK.test(arg))) return 'Check the running app';
  return sends ? 'Send something to a website' : 'Get something from the web';
};

/** The product's own tool, by its words; a form that isn't listed takes the title of the words before it. */
const BRIMLET: ReadonlyMap<string, string> = new Map(
  Object.entries({
    agent: 'Work with the team',
    'agent run': 'Hand work to a teammate',
    'agent spawn': 'Ask a teammate to take a look',
    'agent-app': 'Add to what the agent can do',
    'agent-app channel': 'Let people reach the agent on a channel',
    'agent-app memory': 'Give the agent a memory',
    'agent-app schedule': 'Give the agent work at set times',
    'agent-app subagent': 'Give the agent a specialist',
    'agent-cloud': 'Work with the hosted agents',
    ai: 'Work with the hosted agents',
    app: 'Work with connected apps',
    artifact: 'Work with the results',
    'artifact add': 'Hand over a result',
    'artifact list': 'Check the results so far',
    ask: ASKS_OWNER,
    auth: 'Work with user sign-in',
    'auth block': 'Keep a user out',
    'auth enable': 'Turn on user sign-in',
    'auth users': 'Check who can sign in',
    board: 'Work with the board',
    'board create': 'File a card on the board',
    'board list': 'Check the board',
    'board move': 'Move a card on the board',
    'board update': 'Update a card on the board',
    business: 'Work with the business data',
    checkpoint: 'Save a restore point',
    connection: 'Work with connected apps',
    'connection connect': 'Connect an app',
    'connection list': 'Check the connected apps',
    'connection search': 'Look for an app to connect',
    'connection tools': 'Check what a connected app can do',
    db: 'Work with the database',
    'db columns': 'Check what a table is made of',
    'db create': 'Set up a database',
    'db query': 'Run a database query',
    'db rows': 'Look through a table',
    'db tables': 'Check the database tables',
    decision: 'Work with the decisions',
    'decision create': 'Record a decision',
    'decision list': 'Check the decisions',
    'decision show': 'Check a decision',
    deployments: 'Check the deployments',
    'deployments logs': 'Read what a build printed',
    'deployments promote': 'Make a version of the app live',
    'deployments rollback': 'Go back to the version that was live before',
    design: 'Work with the design',
    'design create': 'Add a page to the design',
    'design shot': 'Take a picture of the design',
    'design show': 'Look at the design',
    'design sync': 'Bring the brand into the apps',
    doc: 'Work with the documents',
    'doc create': 'Write a document',
    'doc list': 'Check the documents',
    'doc show': 'Read a document',
    'doc update': 'Update a document',
    env: 'Work with the project settings',
    'env list': 'Check the project settings',
    'env set': 'Save a project setting',
    goal: 'Work with the goals',
    'goal check': 'Check how a goal is going',
    'goal list': 'Check the goals',
    'goal show': 'Check a goal',
    health: 'Check that everything is still up',
    help: 'Read how Brimlet works',
    image: 'Work with images',
    'image generate': 'Generate an image',
    logs: 'Check the app logs',
    memory: 'Work with the notes',
    'memory add': 'Remember something for next time',
    'memory search': 'Recall earlier notes',
    mode: 'Check how freely the agent may work',
    note: 'Leave a note for the team',
    payments: 'Check the payments',
    project: 'Check the project details',
    requirement: 'Work with the requirements',
    'requirement create': 'Record a requirement',
    'requirement list': 'Check the requirements',
    'requirement update': 'Update a requirement',
    restore: 'Go back to a restore point',
    scan: 'Look for problems in the project',
    storage: 'Work with stored files',
    'storage put': 'Store a file',
    sync: 'Bring the code up to date',
    task: 'Work on the task',
    'task approval': 'Check the approval of the task',
    'task approval approve': 'Approve the task',
    'task approval request': 'Ask you to approve the task',
    'task create': 'File a new task',
    'task done': 'Mark the task as done',
    'task list': 'Check the tasks',
    'task move': 'Move the task on the board',
    'task show': 'Check the task',
    'task start': 'Start working on the task',
    'task subtask': 'Work on the subtasks',
    'task subtask add': 'Add a subtask',
    'task subtask list': 'Check the subtasks',
    'task subtask move': 'Move a subtask',
    'task subtask remove': 'Remove a subtask',
    'task subtask send-back': 'Send a subtask back',
    'task subtask update': 'Update a subtask',
    'task update': 'Update the task',
    tool: 'Work with the computer tools',
    'tool list': 'Check the available computer tools',
    urls: 'Look up the addresses of the apps',
    usage: 'Check what the project is costing',
    verify: "Run the project's checks",
    versions: 'Check the saved versions',
  }),
);

const brimlet: ProgramTitle = (args) => {
  // Asking for help wins over everything else, so `brimlet deploy --help` isn't titled as a
  // deployment.
  if (args.some((arg) => /^(?:-h|--help)$/.test(arg))) return BRIMLET.get('help');
  const words = plainArgs(args);
  const [group = '', verb = '', subject] = words;
  // Deploying has no row in the table because its title depends on an option, which words leaves
  // out.
  if (group === 'deploy') {
    return args.includes('--prod') ? 'Publish the app to production' : 'Deploy a preview of the app';
  }
  // Here the tool that is run gives the title; without its name, the loop below settles on the row
  // for "tool".
  if (group === 'tool' && verb === 'run' && subject) return describeToolName(subject);
  if ((group === 'connection' || group === 'app') && verb === 'run') {
    return describeAppAction(subject, toolkitOfActionSlug(subject));
  }
  // Longest form first, or "task" would hide "task show". For `task show 12` the three words have
  // no row, then "task show" gives "Check the task".
  for (let length = 3; length > 0; length--) {
    const title = BRIMLET.get(words.slice(0, length).join(' '));
    if (title) return title;
  }
  return 'Use Brimlet';
};

/** Work that one agent hands to another. */
const AGENTS = Object.values(AGENT_TOOLS)
  .filter(({ runsOn }) => !runsOn)
  .map(({ bin, otherBins = [], name }): [string, ProgramTitle] => [
    [bin, ...otherBins].join(' '),
    (args) =>
      /^(?:-v|--?version|-h|--help|login|auth|update)$/i.test(args[0] ?? '')
        ? `Check ${name}`
        : `Ask ${name}`,
  ]);

/**
 * This has to stand below the functions and AGENTS, as their values are read while the table is
 * built. The agents' rows come first, so a row written here replaces one with the same program
 * name. An agent's row gives "Check" and its name for a first argument like `login` or
 * `--version`, and "Ask" and its name otherwise.
 */
const PROGRAMS: ReadonlyMap<string, ProgramTitle> = titles<ProgramTitle>({
  ...Object.fromEntries(AGENTS),
  'npm pnpm yarn bun': packageManager,
  'npx bunx pnpx uvx': packageRunner,
  env,
  'uv poetry pipenv pdm': pythonManager,
  'make cargo go dotnet gradle gradlew mvn': buildTool,
  'python python2 python3 py node tsx ts-node deno ruby php perl': runs,
  'sed awk gawk': textTool,
  'cat head tail less more bat nl jq get-content gc': reads,
  'echo printf tee': writesText,
  git,
  'curl wget http': curl,
  brimlet,
  'ls tree pwd du stat file dir get-childitem gci': 'Look through a folder',
  'find fd grep egrep rg ag ack git-grep findstr select-string': 'Search the files',
  'mkdir rmdir': 'Set up folders',
  'rm unlink trash del remove-item': 'Delete files',
  'cp rsync copy xcopy robocopy copy-item': 'Copy files',
  'mv rename move ren move-item': 'Move files',
  'touch new-item': 'Create a file',
  'set-content add-content out-file': 'Save a file',
  'test [ [[ test-path': 'See what is there',
  'apply_patch patch': 'Update files',
  'chmod chown': 'Change who may use a file',
  'diff cmp': 'Compare files',
  'wc sort uniq cut': 'Go through a file',
  'zip tar gzip': 'Pack files',
  'unzip gunzip': 'Unpack files',
  'vitest jest mocha pytest playwright cypress': 'Run the tests',
  'eslint biome prettier ruff black stylelint': 'Check the code style',
  'tsc mypy pyright': 'Check the code',
  'next vite webpack rollup esbuild': 'Build the app',
  'pip pip3 brew apt apt-get': 'Install packages',
  'psql mysql sqlite3 prisma drizzle-kit': 'Work with the database',
  'docker docker-compose podman': 'Work with containers',
  'uvicorn gunicorn flask http.server': 'Start the app',
  'ps lsof top pgrep netstat ss get-process tasklist': 'Check what is running',
  'kill pkill killall taskkill stop-process': 'Stop a program',
  'sleep wait': 'Wait a moment',
  'which whereis where type printenv uname get-command': 'Check the tools on this computer',
  'open xdg-open': 'Open a file',
  ssh: 'Work on another computer',
});

/** A map from each of the names of a row to the row's value. */
function titles<T>(rows: Readonly<Record<string, T>>): ReadonlyMap<string, T> {
  // The row 'rm mv' becomes two entries with one title, so a name itself can't contain a space. If
  // a name occurs in two rows, the later one stays.
  return new Map(
    Object.entries(rows).flatMap(([names, title]) => names.split(' ').map((name) => [name, title] as const)),
  );
}
