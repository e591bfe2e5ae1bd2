/*
 * Lets a run hand results to the owner and put questions to them. Both go to the address of the
 * run, which is `current` when the caller's place names none. `artifact add` turns a path of the
 * caller into a whole one before it is sent, and `ask` waits for the outcome of its request. The
 * exit codes carry the result for scripts: 1 stands for a file the owner can't open, and for a
 * question that was declined or not answered.
 */
import { statSync } from 'node:fs';
import { resolve } from 'node:path';
import { command, type Desk, type Group, misuse } from '@/cli/command';
import { lines, table } from '@/cli/print';
import { MADE_KINDS } from '@/common/apps/app-kinds';
import { ASK_TYPES, summarizeAnswer } from '@/common/cards/ai-request';
import { to } from '@/common/daemon/routes';
import { AppFolders } from '@/common/records/app-folder';
import { ConversationArtifact } from '@/common/records/conversation';
import { listOf, readAs, text, withMore } from '@/common/records/schema';
import { cutText } from '@/common/text/text-clamp.pure';
import { orList } from '@/common/text/title-case.pure';

/** What an agent reports onto its own run: results it hands over and questions it asks. */

const ownRun = ({ place }: Desk) => ({ runId: place.runId ?? 'current' });

/**
 * Missing or empty text passes through unparsed. Text that is not JSON ends as a misuse with an
 * example, not as a bare syntax error.
 */
function readFigures(text: string | undefined): unknown {
  try {
    return text && JSON.parse(text);
  } catch {
    throw misuse('--data takes a JSON object, such as \'{"passed": 12}\'.');
  }
}

/** The whole path, since the daemon stands in another folder; and whether it is a folder. */
function readPath(path: string, { place }: Desk): { path: string; isFolder: boolean } {
  // `report.pdf` typed in `/work/shop` becomes `/work/shop/report.pdf`, while an absolute path
  // stays as it is. The root is the base only when the caller's folder is unknown.
  const whole = resolve(place.cwd ?? '/', path);
  // With this option a missing file gives undefined instead of an exception, so the refusal can
  // name the whole path that was looked for.
  const found = statSync(whole, { throwIfNoEntry: false });
  if (!found) throw misuse(`There is no file at ${whole}.`);
  return { path: whole, isFolder: found.isDirectory() };
}

export const artifact: Group = {
  name: 'artifact',
  about: 'finished results: hand them over to the owner, see what was handed over',
  guide: `Record finished output the owner should get, two or three things and not twenty; never scratch files or source
code. A file must lie inside the project folder: the owner can't open one in a temporary folder. Something online is named by its address:
\`brimlet artifact add --url <url> --kind app\`.`,
  commands: [
    command({
      usage: 'artifact add [path]',
      about: 'Hand over a file, a folder or an address',
      options: {
        '--url <url>': 'where it is, for something online',
        '--kind <kind>': 'folder, app, design, report, pdf, image …; told from the file unless named',
        '--title <text>': 'what it is called, the file name unless given',
        '-d, --description <text>': 'what it is',
        '--data <json>': 'figures for its card',
        '--promote': 'list it among what the whole task hands over',
      },
      run: (input, desk) => {
        const given = input.text('path');
        // Only a path that was left out skips the check, as for something named by `--url` alone.
        const file = given === undefined ? undefined : readPath(given, desk);
        // A kind that was named wins. Otherwise only a folder is recognized here; for a plain file
        // the kind stays undefined. `readFigures` runs while the body is put together, so bad
        // `--data` throws before anything is sent.
        return desk.post(to('/runs/:runId/artifacts', ownRun(desk)), {
          path: file?.path,
          url: input.text('url'),
          kind: input.text('kind') ?? (file?.isFolder ? 'folder' : undefined),
          title: input.text('title'),
          description: input.text('description'),
          data: readFigures(input.text('data')),
          promote: input.has('promote') || undefined,
        });
      },
      // `belongsIn` is set when the file lies where the owner can't open it, and names the folder
      // to move it to. `exitCode` goes by the same field, so the message and the code agree.
      print: ({ kind, title, belongsIn }) =>
        belongsIn
          ? `The owner can't open ${title}: it lies in a temporary folder, which the system empties. Move it into ${belongsIn} and hand it over from there.`
          : `Handed over: ${title} (${kind}).`,
      exitCode: ({ belongsIn }) => (belongsIn ? 1 : 0),
    }),
    command({
      reads: listOf(withMore(ConversationArtifact, { path: text() })),
      usage: 'artifact list',
      about: 'What was handed over: by this task, or by the whole project outside of one',
      options: { '--task <id>': "another task than this run's own" },
      run: (input, { get, place }) => {
        // A named task comes before the run's own. With neither, the list is that of the whole
        // project.
        const id = input.text('task') ?? place.taskId;
        return id
          ? get(to('/project-tasks/:taskId/artifacts', { taskId: id }), { scope: 'all' })
          : get('/project-artifacts', { project: place.projectId });
      },
      // The place shown is the first that is there: `path`, then `local_path`, then `cloud_url`.
      print: (artifacts) =>
        table(
          artifacts.map((one) => [
            one.kind,
            one.title,
            one.path ?? one.local_path ?? one.cloud_url,
            one.subtask_title,
          ]),
          'Nothing was handed over yet.',
        ),
    }),
  ],
};

const MAX_TITLE = 80;

/** The heading of a question's card; the whole text stands below it. */
function headingOf(text: string): string {
  // Only the first line counts: "Publish now?\nAll checks passed." gives "Publish now?". A longer
  // line is cut by `cutText` to fit `MAX_TITLE`.
  const [line = text] = text.split('\n');
  return cutText(line, MAX_TITLE);
}

/**
 * Only an explicit `false` declines. `{ approved: false }` does; `{ approved: true }`, a plain
 * text or an object with neither field counts as an answer.
 */
const isDeclined = (response: unknown) =>
  typeof response === 'object' &&
  response !== null &&
  (('approved' in response && response.approved === false) ||
    ('confirmed' in response && response.confirmed === false));

/** What an agent was told of its working folder is from before there was a new app. */
async function appFolders({ get, place }: Desk): Promise<string[]> {
  // The owner has answered by now, so a failed lookup must not spoil the command: it becomes an
  // empty list, and the answer is printed without folders.
  const answer = await get('/app-folders', { project: place.projectId }).catch(() => []);
  // An answer that can't be read as `AppFolders` gives undefined. The empty array drops a row
  // without an app, without a path or whose folder is gone.
  const folders = readAs(AppFolders, answer)?.flatMap((row) =>
    row.web_app_id && row.exists && row.local_path ? row.local_path : [],
  );
  if (!folders?.length) return [];
  return ["Write an app's code into its own folder; nothing else is shown or published:", ...folders];
}

export const ask: Group = {
  name: 'ask',
  about: 'ask the owner and wait for the answer',
  guide: `The question appears in Brimlet, and the command ends when the owner has answered; it may take minutes. It exits
with 0 for an answer and with 1 when the owner declined or nobody answered. Ask for a decision, never for a command
to run, in words of somebody who does not read code.

- before something that can't be undone: \`brimlet ask "<what you are about to do>" --type approval\`
- one of several, which the owner picks or answers in their own words:
  \`brimlet ask "<question>" --type choice --option "<one>" --option "<other>"\`
- a new app: \`brimlet ask "<why they need it>" --type create_app --app-type web --app-name "<name>"\``,
  commands: [
    command({
      usage: 'ask <question...>',
      about: 'Ask the owner and wait for the answer',
      options: {
        '--type <type>': orList(ASK_TYPES),
        '--title <text>': 'a heading of its own',
        '--option <text>...': 'an answer to choose from',
        '--app-type <type>': `for create_app: ${orList(MADE_KINDS)}`,
        '--app-name <name>': 'for create_app: what the app is called',
        '--priority <word>': 'low, normal or high',
        '--timeout <seconds>': 'how long to wait, 600 unless named, 3600 at most',
      },
      async run(input, desk) {
        const message = input.need('question');
        const options = input.all('option');
        const timeout = input.text('timeout');
        // Written as a negated comparison to catch what is no number, too: `abc` becomes NaN, and
        // NaN > 0 is false, so it is refused like `0` and `-5`. The upper limit from the help is
        // not checked here.
        if (timeout && !(Number(timeout) > 0)) throw misuse('--timeout takes a number of seconds.');
        // Options without a `--type` make the question a choice; with neither, the type is left
        // undefined. The full question always goes along as `message`, even when its first line
        // serves as the title.
        const outcome = await desk.post(to('/runs/:runId/ask', ownRun(desk)), {
          type: input.text('type') ?? (options.length > 0 ? 'choice' : undefined),
          title: input.text('title') ?? headingOf(message),
          message,
          options: options.length > 0 ? options : undefined,
          appType: input.text('app-type'),
          appName: input.text('app-name'),
          priority: input.text('priority'),
          timeoutSeconds: timeout ? Number(timeout) : undefined,
        });
        // Folders are looked up only after a `create_app` question that was answered and not
        // declined, since only then may there be a new app to write into.
        const hasApp =
          input.text('type') === 'create_app' &&
          outcome.status === 'answered' &&
          !isDeclined(outcome.response);
        return { ...outcome, folders: hasApp ? await appFolders(desk) : undefined };
      },
      // A declined question was answered as well, so its answer is printed here, although
      // `exitCode` gives 1 for it. Without an answer the reason is shown.
      print: (outcome) =>
        outcome.status === 'answered'
          ? lines(summarizeAnswer(outcome.response), ...(outcome.folders ?? []))
          : outcome.reason,
      exitCode: (outcome) => (outcome.status === 'answered' && !isDeclined(outcome.response) ? 0 : 1),
    }),
  ],
};
