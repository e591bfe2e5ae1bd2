/*
 * Explains to an agent which folder it is in, what it may do to files and history there, and how
 * finished work is handed over. `workingFolder` picks its wording from where the apps lie, while
 * `deliverables` and `versionControlBlock` filter out false entries before joining, so
 * `changesFiles` set to false removes the sentences on deploying, checkpoints and syncing and
 * keeps those on reading. The folder blocks need a `workingDirectory`, and the owner's own folders
 * are listed after them.
 */
import { isInside } from '@/system/safe-path';

/** Where an agent works, what it may do there, and what it hands over. */

/** Who changes no files publishes none. */
export const deliverables = (changesFiles: boolean) =>
  [
    'Deliverables: record finished output the owner should get with `brimlet artifact add <path>` (`--kind folder` for a folder, `--url <url> --kind app` for something online, `-d "<what it is>"` to describe it). Finished output only, never scratch files or source code; two or three things, not twenty.',
    changesFiles &&
      "To show a running app, publish it with `brimlet deploy`: it saves the folder's state, puts it on the project's test site and records the preview address it prints. Never add `--prod`: going live is the owner's decision.",
    'Before non-trivial work run `brimlet artifact list` to see what earlier steps produced.',
  ]
    .filter(Boolean)
    .join(' ');

export const WHERE_DELIVERABLES_GO = `WHERE DELIVERABLES GO: always into the project folder you work in, never \`/tmp\`, the system's temporary folder or a tool's scratch space. Move a file that a tool wrote elsewhere into the project folder first; a temporary path is refused when you record it.`;

/**
 * `buildPrompt` compares `autonomy` with `auto`, `ask` and `plan`, so at most one of this block,
 * `APPROVAL` and `LOOKING` is in a prompt. Another value, or none, brings in none of the three.
 */
export const AUTONOMY = `Autonomy: the owner chose Auto for this turn. That allows consequential actions in advance, and approvals this run comes to are given by themselves. Still ask when you lack something you can't do without. Hard limits of the platform and of security still hold; never work around one.`;

/**
 * Chosen by `autonomy` being `plan`, which doesn't change `changesFiles`; a caller passes that as
 * false too when the sentences about publishing should go. In the template `$(cat` needs no
 * escape, because only a dollar sign followed by a brace starts a substitution.
 */
export const LOOKING = `Looking only: this turn changes no files, neither with your tools nor through the shell. Where something has to change, say what. What the owner is to read stands in your answer or in what you file, never only in the file where your tool keeps its plan. \`brimlet\` commands change no files: with them you file work, record and report here. Run them, also when your tool tells you to run nothing but reading commands while it plans. Where it refuses a text with several lines in quotes, write \`"$(cat <<'EOF'\`, the text, \`EOF\` and \`)"\` in their place, each on lines of its own.`;

export const APPROVAL = `Approval: before you delete data, force-push, change payment or sign-in settings, spend money or deploy to production, run \`brimlet ask "<what you are about to do>" --type approval\` and wait for the answer. Ordinary edits need no approval.`;

/**
 * `buildPrompt` leaves out apps without an `appId` before it calls `workingFolder`.
 */
export interface ProjectApp {
  appId?: string | null;
  appName?: string | null;
  /**
   * Takes precedence over `dir` wherever a place is needed: in the list, in the test for
   * subfolders and in the comparison with the working folder.
   */
  path?: string;
  dir?: string;
}

/** `here` tells whether an app's folder is the working folder, `isAlone` whether no other was chosen for the work. */
export function workingFolder(
  folder: string,
  apps: readonly ProjectApp[],
  { here, isAlone }: { here: (app: ProjectApp) => boolean; isAlone: boolean },
): string {
  // Has to come before the `every` below, which is true for an empty list and would claim that the
  // apps are subfolders. `buildPrompt` sets `isAlone` when the owner chose no folders; otherwise
  // `ownFolders` lists them further down, which is what "named below" points to.
  if (apps.length === 0) {
    const place = isAlone
      ? 'It is the only place for this work: build inside it, never beside it, and when it is empty start right in it.'
      : "It is for what has no place in the owner's own folders, which are named below.";
    return `Working folder: ${folder}. ${place}`;
  }
  const own = apps.find(here);
  // One app elsewhere is enough to make this false. With the folder `/w`, apps in `/w/a` and
  // `/w/b` count as subfolders, but `/w/a` and `/home/c` don't. An app with neither `path` nor
  // `dir` is tested as the folder itself.
  const isAround = apps.every(({ path, dir }) => isInside(folder, path ?? dir ?? folder));
  // Being in an app's own folder is settled first, so `isAround` matters only when no app matched.
  // A blank name falls back to a general phrase.
  const what = own
    ? `It is the folder of ${own.appName?.trim() || "one of this project's apps"}.`
    : isAround
      ? "It is the project folder; the project's apps are subfolders of it, named by app id."
      : "It is the project folder. The owner keeps the code of an app elsewhere: each app is only where this list has it, and a subfolder that isn't listed is out of use.";
  const list = apps.map((app) => {
    const name = app.appName?.trim() || '(unnamed app)';
    // `here` is asked again for each app, so two entries for the same folder would both be marked,
    // while the sentence above names the first. The empty string keeps the word "undefined" out of
    // the text for an app without a place.
    return `  - ${name}  —  ${app.path ?? app.dir ?? ''}${here(app) ? '   (you are here)' : ''}`;
  });
  return `Working folder: ${folder}. ${what} The apps of this project on this computer:
${list.join('\n')}
You may read and change any of them; say which ones you touched. Each is a git repository of its own. Never create an app folder: Brimlet makes and tracks them, and code outside of them gets no preview, no sync and no publishing.`;
}

/** Points to go back to, bringing code in and publishing are for whoever changes files. */
export const versionControlBlock = (changesFiles: boolean) =>
  [
    "Version control: the folder of each app is a git repository that Brimlet keeps. The `git` on PATH is Brimlet's and the only one to use. Never call another git by its path, never `git config --global`, never `--author`, never `git -C` outside the app. Reading is fine: `git log`, `git diff`, `git show`, `git status`.",
    '`brimlet versions` shows the history as the owner sees it.',
    'Never `git stash`, `git commit`, `git reset`, `git checkout <branch>`, `git rebase` or `git merge`, and never `git push`, `git pull`, `git fetch` or `git clone`: the folder has no remote, Brimlet moves the code itself.',
    changesFiles &&
      'Before a risky change run `brimlet checkpoint "what you\'re about to try"`, and `brimlet restore` to go back.',
    changesFiles && '`brimlet sync` brings folder and server together.',
    changesFiles && '`brimlet deploy` ships.',
    '`brimlet help version-control` explains the rest.',
  ]
    .filter(Boolean)
    .join(' ');

/**
 * Depends on the folder and not on `changesFiles`, since turns that only read use `git log` and
 * `git diff` too.
 */
export const GIT_IS_PRESENT = `Reading works in the folder of every app, also on a computer where nobody installed git. Never tell the owner to install it, and never treat version control as missing.`;

/** Brimlet keeps neither these folders nor their history. */
export const ownFolders = (folders: readonly string[]) =>
  `The owner's own folders, chosen for this work:
${folders.map((folder) => `  - ${folder}`).join('\n')}
What the request is about lies there: read and change it in place, and make no copy in the working folder. The rules of version control above are for Brimlet's folders. Here the history is the owner's: leave it alone unless they ask, and when they ask for a commit or a branch, make it with \`git\`.`;

/**
 * Sent only with a folder and `changesFiles` on. `nohup` and the final `&` let the server outlive
 * the command, and both output streams go to `/dev/null` so that it doesn't hold on to those of
 * the tool.
 */
export const LASTING_SERVERS = `A server that is to run on after your turn: start it with \`nohup <command> > /dev/null 2>&1 &\`, never as a background task of your tool. The turn would go on with it, and what the owner writes next would wait. See that it answers before you say that it runs: a sandbox may end it at once. Then run it in a session of your tool for as long as you need it, and say that it ends with your turn. What ends by itself, such as a build or tests, runs in the foreground, with a timeout that is long enough: after five silent minutes behind your answer the turn is over, and nobody would tell how it went.`;

/**
 * Both mentions come from the same argument, so with 4310 the sentence and the command `npm run
 * dev -- --port 4310` agree. The bare `--` makes npm hand the flag on to the script. A port of 0
 * counts as not set, and `buildPrompt` leaves the block out.
 */
export const devServerPort = (port: number) =>
  `This app's dev server must run on port ${port}. \`PORT\` is set to it already; where a dev script ignores \`PORT\`, as Vite does, run \`npm run dev -- --port ${port}\`. The preview watches only this port. When something answers there, it is Brimlet's own server for this app: use it, don't start a second one.`;
