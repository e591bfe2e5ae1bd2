/*
 * Writes reports into an app's folder, and shows reports, the walk through an app and the calls of
 * its API as the owner sees them. Each command first settles which app is meant and then asks the
 * daemon about it. Only `report write` touches the disk: it learns the folder and the existing
 * reports from the daemon, writes the file itself, and asks the daemon for that report again. The
 * notes in the answers are printed last.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { command, type Group, misuse } from '@/cli/command';
import { lines, table } from '@/cli/print';
import type { ReportDetail, ReportList } from '@/common/apps/reports';
import { parseExactly } from '@/common/daemon/json.pure';
import { to } from '@/common/daemon/routes';
import { plural } from '@/common/text/title-case.pure';
import { meantApp } from './deploy';
import { needProject } from './project';

/**
 * Read by `meantApp` in each command, so all of them choose the app in the same way.
 */
const APP = { '--app <id>': "another app than this folder's" };

/** Accents may go, but the marks of Japanese or Hindi make other letters. */
const ACCENTS = /[\u0300-\u036f]/g;

/** The name of a report's file. A report of another title keeps its own, however alike the two are. */
function nameOf(title: string, reports: ReportList['reports']): string {
  // "Café sales: May" becomes "cafe-sales-may". NFKD parts letters from their accents so that
  // these can be dropped, and NFC joins again what is left, such as the voicing marks of Japanese.
  // Each run of other characters becomes one hyphen, the ends are trimmed, and 60 characters are
  // kept. A title of signs alone leaves nothing and becomes "report".
  const wanted =
    title
      .normalize('NFKD')
      .replace(ACCENTS, '')
      .normalize('NFC')
      .toLowerCase()
      .replace(/[^\p{L}\p{M}\p{N}]+/gu, '-')
      .replace(/^-+|-+$/g, '')
      .slice(0, 60) || 'report';
  let name = wanted;
  // A name is taken only if a report of another title has it; the same title gets its name back
  // and is renewed. With "Sales" stored as `sales`, "Sales!" becomes `sales-2`. The number is put
  // on `wanted`, not on the last try, so the next is `sales-3` and not `sales-2-3`.
  for (let n = 2; reports.some((one) => one.id === name && one.title !== title); n++) name = `${wanted}-${n}`;
  return name;
}

/**
 * Only the outer list is tested. The entries pass as they are, which is why the type says unknown.
 */
function readRows(text: string): unknown[] {
  const rows = parseExactly(text);
  if (Array.isArray(rows)) return rows;
  throw misuse('--rows takes a JSON list of rows, such as \'[{"month": "May", "sales": 12}]\'.');
}

/**
 * Cells follow the order of `columns`, not of the keys in a row: for month and sales, the row
 * {"sales": 12, "month": "May"} gives "May", 12. Keys without a column are not shown. Without rows
 * the heading is left out too, so the table is truly empty.
 */
const reportTable = ({ title, columns, rows, notes }: ReportDetail) =>
  lines(
    title,
    table(
      rows.length > 0
        ? [columns.map(({ label }) => label), ...rows.map((row) => columns.map(({ key }) => row[key]))]
        : [],
      '',
    ),
    ...notes,
  );

/**
 * The group's name is not part of what one types: its commands begin with `report`, `walkthrough`
 * and `api`.
 */
export const evidence: Group = {
  name: 'evidence',
  about: 'what the owner looks at in an app: its reports, a walk through its pages, calls of its API',
  guide: `Four kinds of files in an app's folder show the owner what your work is worth. Write the one that fits; the commands tell
how the owner will see it, and what is wrong with it.

reports/<name>.json   the figures behind an analysis, as a table and a chart. Scripts write it themselves:
  {"title": "Sales", "source": "orders.csv", "columns": [{"key": "sales", "label": "Sales", "type": "number", "unit": "EUR"}],
   "rows": [{"month": "May", "sales": 12}], "chart": {"labelKey": "month", "valueKey": "sales"}}
  Only the rows are needed. Leave out a figure that you don't have: it shows as missing. Never write 0 for it.

walkthrough.json      the main way through an app with pages, at most 12 of them, in order:
  {"title": "Placing an order", "steps": [{"route": "/cart", "caption": "The cart"}]}

api/requests.json     the few calls that show what a service does, for the owner to run:
  [{"name": "Latest orders", "method": "GET", "path": "/orders?limit=2", "note": "Two of them, newest first"}]
  Never a credential: that comes from the app's settings.

agent/replays/<name>.json   of an app that is an agent: a message from one of its channels, for the owner to send again:
  {"channelId": "line", "note": "Asks for a refund", "body": {"events": [{"type": "message", "message": {"type": "text", "text": "My cake is broken"}}]}}
  The body is what that service sends. Nobody's real name or number belongs in it.`,
  commands: [
    command({
      usage: 'report write <title...>',
      about: 'Write a report of a few rows, or renew the one with this title',
      options: {
        '--rows <json>': 'its rows, such as \'[{"month": "May", "sales": 12}]\'',
        '--source <text>': 'where the figures come from',
        '-d, --description <text>': 'a line under the title',
        ...APP,
      },
      // Everything that can be refused is checked before the disk is touched, so a wrong call
      // leaves no folder or file behind.
      async run(input, desk) {
        // Trimmed because titles are compared exactly: with a space at its end, "Sales " would
        // count as another report and get a second file.
        const title = input.need('title').trim();
        const rows = readRows(input.text('rows') ?? '');
        const appId = await meantApp(input, desk);
        // Both parts are needed: `folder` says where to write, and `reports` which names are
        // taken.
        const { folder, reports } = await desk.get(to('/apps/:appId/reports', { appId }));
        if (!folder)
          throw misuse("This app's folder isn't on this computer, so nothing can be written there.");
        const name = nameOf(title, reports);
        // Fields that are undefined vanish in `JSON.stringify`, so an option that wasn't given
        // leaves no trace in the file.
        const report = { title, description: input.text('description'), source: input.text('source'), rows };
        // With `recursive` a folder that exists already is no error.
        mkdirSync(join(folder, 'reports'), { recursive: true });
        // Replaces the whole file. When a report is renewed, nothing of its former content is
        // merged in.
        writeFileSync(join(folder, 'reports', `${name}.json`), `${JSON.stringify(report, null, 2)}\n`);
        // Has to come after the writing: it brings the report as the daemon reads it from the
        // file, with its notes. The file's name without .json serves as the id.
        return desk.get(to('/apps/:appId/reports/:reportId', { appId, reportId: name }));
      },
      print: ({ id, title, rows, notes }) =>
        lines(
          `Wrote "${title}" with ${plural(rows.length, 'row')} to reports/${id}.json. The owner reads it beside the task.`,
          ...notes,
        ),
    }),
    command({
      usage: 'report show [name]',
      about: "The app's reports, or one of them as the owner reads it",
      options: APP,
      async run(input, desk) {
        const appId = await meantApp(input, desk);
        // Takes the name as it is printed after writing too: "reports/sales.json" becomes "sales".
        // The `g` flag is needed to cut both ends. An empty name leads to the list.
        const reportId = input.text('name')?.replace(/^reports\/|\.json$/g, '');
        return reportId
          ? desk.get(to('/apps/:appId/reports/:reportId', { appId, reportId }))
          : desk.get(to('/apps/:appId/reports', { appId }));
      },
      // Only the list has a `reports` field, so this tells the two answers apart. In the list
      // `rows` is a number; in a single report it is the rows themselves.
      print: (shown) =>
        'reports' in shown
          ? table(
              shown.reports.map(({ id, title, rows }) => [id, title, plural(rows, 'row')]),
              shown.note ?? '',
            )
          : reportTable(shown),
    }),
    command({
      usage: 'walkthrough show',
      about: 'The main way through the app, as its file says',
      options: APP,
      run: async (input, desk) =>
        desk.get(to('/apps/:appId/walkthrough', { appId: await meantApp(input, desk) })),
      // Two captions meet here: the outer one is what to say when no walk is declared, the inner
      // one belongs to a step.
      print: ({ declared, title, steps, notes, caption }) =>
        declared
          ? lines(
              title,
              table(
                steps.map(({ route, caption }) => [route, caption]),
                '',
              ),
              ...notes,
            )
          : caption,
    }),
    command({
      usage: 'api show',
      about: 'What a service offers, as the owner sees it, and the calls that are kept',
      options: APP,
      // The app must be known before the two requests, which then run together. The catalogue
      // belongs to the project and is narrowed to the app by a parameter.
      async run(input, desk) {
        const appId = await meantApp(input, desk);
        const [{ services }, { requests, notes }] = await Promise.all([
          desk.get(to('/projects/:projectId/api-catalog', { projectId: needProject(desk.place) }), { appId }),
          desk.get(to('/apps/:appId/api/requests', { appId })),
        ]);
        return { services, requests, notes };
      },
      // Each service gets a table of its own, or its note when it has no operations. Kept calls
      // are shown even if the app offers no service.
      print: ({ services, requests, notes }) =>
        lines(
          ...services.map(({ operations, note }) =>
            table(
              operations.map(({ method, path, summary }) => [method, path, summary]),
              note ?? 'Its description names no operations.',
            ),
          ),
          services.length === 0 && 'This app is no service.',
          requests.length > 0 &&
            lines(
              '\nKept calls:',
              table(
                requests.map(({ method, path, name }) => [method, path, name]),
                '',
              ),
            ),
          ...notes,
        ),
    }),
  ],
};
