/*
 * Lets the command line read a project's brand and design board, add a page to the board,
 * photograph pages and write the brand into the apps. Each command has a `run` that asks the
 * daemon through the desk and returns plain data, and a `print` that turns this data into text.
 * `show` and `shot` also look at the disk themselves, for example pictures, written variables and
 * the page that was named. Files go to the daemon as whole paths; they become relative to the
 * caller's folder only in what a command returns.
 */
import { existsSync, readdirSync, statSync } from 'node:fs';
import { join, relative, resolve } from 'node:path';
import { answerBy, command, type Desk, type Group, misuse } from '@/cli/command';
import { lines, table } from '@/cli/print';
import { parseJson, recordOf } from '@/common/daemon/json.pure';
import { to } from '@/common/daemon/routes';
import { summariseAnnotations } from '@/common/design/annotations.pure';
import type { DesignPage, ShotsTaken } from '@/common/design/design-records';
import { BrandFiles } from '@/common/records/brand-file';
import { plural } from '@/common/text/title-case.pure';
import { inProject, needProject } from './project';

/**
 * Relative, so that `show` can look for it below the app's folder as well as below the project's
 * root.
 */
const REFERENCES = 'design/references';
/** As many as are photographed in one go. */
const SHOTS_AT_ONCE = 24;

/**
 * A row of `tokens` has three cells in this order: kind and role, value, and the CSS variable to
 * type. `isWritten` is about files on this disk, not about what the daemon says.
 */
interface Shown {
  brand: { name?: string; style?: string; voice?: string; tokens: string[][]; isWritten: boolean };
  /**
   * `path` is already relative to the caller's folder here, so it must not be sent back to the
   * daemon.
   */
  pages: Pick<DesignPage, 'title' | 'path' | 'width' | 'height' | 'missing'>[];
  /** Arrows, notes and ink on the board, in words. */
  marks: string[];
  /** Pictures that the owner gave as examples. */
  references: string[];
}

const board = ({ get, place }: Desk) => get('/design-pages', { projectId: needProject(place) });

/** As one types it from where one stands. */
const fromHere = ({ place }: Desk, path: string) => relative(place.cwd ?? '/', path) || '.';

/**
 * Joins the daemon's two answers with three looks at the disk: tokens.css in each app that syncs,
 * and the pictures below the app's folder and below the root.
 */
async function show(desk: Desk): Promise<Shown> {
  // Neither request needs the other's answer, so they run together; if one fails, the whole
  // command fails.
  const [written, { pages, root, homes, annotations }] = await Promise.all([
    desk.get(to('/projects/:projectId/design/files', inProject(desk))),
    board(desk),
  ]);
  const { files } = answerBy(BrandFiles, written);
  // The first file whose path ends this way counts, in whatever folder it lies. Without one the
  // text is empty.
  const text = files.find(({ path }) => path.endsWith('tokens.json'))?.contents ?? '';
  // `brand` is split off so that `groups` holds only the token groups, which are looked up by kind
  // below.
  const { brand, ...groups } = recordOf(parseJson(text));
  // Colours come before fonts. A role "on surface" of kind color with the `$value` "#222" becomes
  // "color on surface", "#222", "var(--bm-color-on-surface)": what is neither a word character nor
  // a hyphen turns into a hyphen. A token without `$value` keeps its row, with an empty cell.
  const tokens = ['color', 'font'].flatMap((kind) =>
    Object.entries(recordOf(groups[kind])).map(([role, token]) => [
      `${kind} ${role}`,
      String(recordOf(token).$value ?? ''),
      `var(--bm-${kind}-${role.replace(/[^\w-]/g, '-')})`,
    ]),
  );
  const { cwd, appId } = desk.place;
  // Outside an app's folder the last home stands in. With no homes at all, `folder` falls back to
  // the caller's folder, which may be undefined too.
  const home = homes.find((one) => one.appId === appId) ?? homes.at(-1);
  const folder = home ? join(root, home.home) : cwd;
  // Only apps that sync count for `isWritten`. Its test of the length is needed because `every` is
  // true for an empty list, which would report variables as written where no app could have them.
  const apps = homes.filter(({ syncs }) => syncs);
  // The brand's own fields are spread first, so the computed `tokens` and `isWritten` win over
  // fields of the same name in the file. The Set keeps pictures from being listed twice when the
  // app lies in the root itself, and an undefined folder is passed over.
  return {
    brand: {
      ...(recordOf(brand) as Pick<Shown['brand'], 'name' | 'style' | 'voice'>),
      tokens,
      isWritten:
        apps.length > 0 && apps.every((app) => existsSync(join(root, app.home, 'design', 'tokens.css'))),
    },
    pages: pages.map(({ path, ...page }) => ({ ...page, path: fromHere(desk, path) })),
    marks: summariseAnnotations(annotations, pages),
    references: [...new Set([folder, root])].flatMap((one) => (one ? listReferences(desk, one) : [])),
  };
}

/**
 * Gives the paths as one types them, for one folder at a time. The names aren't filtered by type,
 * so a subfolder is listed like a picture.
 */
function listReferences(desk: Desk, folder: string): string[] {
  try {
    // Hidden files, such as those a file manager leaves behind, are no examples.
    const names = readdirSync(join(folder, REFERENCES)).filter((name) => !name.startsWith('.'));
    return names.map((name) => fromHere(desk, join(folder, REFERENCES, name)));
  } catch {
    // Most projects have no such folder, and reading it then throws; that counts as no examples
    // and must not stop `show`.
    return [];
  }
}

/**
 * Whether there is a brand is decided by the tokens alone: a name or a style without any token
 * still gets the first answer.
 */
const brandText = ({ name, style, voice, tokens, isWritten }: Shown['brand']) =>
  tokens.length === 0
    ? 'This project has no brand yet. Follow the screens that are there, or ask the owner.'
    : lines(
        name ? `The brand of ${name}:` : 'The brand:',
        table(tokens, ''),
        style && `Look: ${style}`,
        voice && `Voice: ${voice}`,
        isWritten
          ? "The variables are in design/tokens.css of each app's folder."
          : "The variables aren't in every app's folder yet: `brimlet design sync` writes them there.",
      );

/** The guide shows each file by an example that can be copied as it is. */
const exampleOf = (file: string, content: object) => {
  // Each member takes a line of its own, indented by two spaces, so the result is valid JSON that
  // stays readable in a terminal.
  const members = Object.entries(content).map(([name, value]) => `  "${name}": ${listed(value)}`);
  return `${file}\n{\n${members.join(',\n')}\n}`;
};

/**
 * Breaks only the outermost list into lines; each entry stays compact on one. `exampleOf` uses
 * this constant from above it, which works because its first call comes later, when `design` is
 * built.
 */
const listed = (value: unknown) =>
  Array.isArray(value)
    ? `[\n${value.map((entry) => `    ${JSON.stringify(entry)}`).join(',\n')}\n  ]`
    : JSON.stringify(value);

/**
 * This and the three examples below are read when the guide's text is put together on loading, so
 * they have to stand above `design`.
 */
const OPTIONS = {
  options: [
    { id: 'warm', name: 'Warm and simple', route: '/variants/warm', note: 'Large pictures, few words.' },
    { id: 'dense', name: 'All at a glance', route: '/variants/dense', note: 'The whole menu on one page.' },
  ],
};

/**
 * `source` and `target` are ids from `nodes`. The second edge leads back, so the example shows
 * that a flow may have loops.
 */
const FLOW = {
  nodes: [
    { id: 'menu', label: 'Menu', kind: 'start' },
    { id: 'order', label: 'Your order' },
  ],
  edges: [
    { source: 'menu', target: 'order', label: 'Order' },
    { source: 'order', target: 'menu', label: 'Add more' },
  ],
};

/**
 * The screens stand 80 pixels apart: the first is 390 wide, so the second begins at 390 + 80 =
 * 470, and the note at 470 + 390 + 80 = 940.
 */
const CANVAS = {
  items: [
    { id: 'menu', file: 'menu.html', x: 0, y: 0, width: 390, height: 844 },
    { id: 'order', file: 'order.html', x: 470, y: 0, width: 390, height: 844 },
  ],
  notes: [{ id: 'pay', x: 940, y: 0, text: 'People pay when they collect.' }],
};

/**
 * Belongs to `menu.html` of the canvas example by its file name, and its viewport has the same
 * size as that item.
 */
const SCREEN = {
  version: 1,
  title: 'Menu',
  summary: 'What there is today, and what it costs.',
  route: '/menu',
  viewport: { width: 390, height: 844 },
  sections: [{ id: 'cakes', title: 'Cakes', kind: 'list', description: 'Sold out last', items: ['Price'] }],
  states: [{ id: 'closed', title: 'Closed', description: 'Says when the shop opens.' }],
  decisions: [{ id: 'photos', title: 'One picture each', why: 'It sells.', instead: 'A gallery' }],
  notes: ['Prices come from the till.'],
};

export const design: Group = {
  name: 'design',
  about: "the project's brand, and the pages on its design board",
  guide: `A page of a design is one plain HTML file, or a picture, anywhere in the project's folder. The owner sees all of them side by
side on the design board. \`brimlet design create <title>\` makes an empty one in the right place; a file that you write
yourself appears there too. When a page is drawn, \`brimlet design shot <page>\` takes its picture, which lands beside
it: look at it before you say that the page is done. The owner draws arrows and writes notes on the board; \`brimlet design
show\` tells you them.

To let the owner choose between variants of a page, build each as a route of its own in the app and name them, six at
most, in a file in the app's folder. The owner sees them side by side under Design, and what they choose is written into
the same file as "chosen". "source" is the design file that a variant came from, if there is one.

${exampleOf('design/options.json', OPTIONS)}

To propose screens before anything is built, sketch each as \`proposal/<screen>.html\`. Hand over each file of the proposal
with \`brimlet artifact add\`; the owner sees the whole beside the task, under Design. These files belong to it:

What leads where; the kind "start" marks where people arrive.

${exampleOf('proposal/flow.json', FLOW)}

How the screens stand side by side, in pixels, with notes between them.

${exampleOf('proposal/canvas.json', CANVAS)}

What there is to say about a screen, in a file named after it. Only "version" and "title" have to be there.

${exampleOf('proposal/menu.screen.json', SCREEN)}`,
  commands: [
    command<Shown>({
      usage: 'design show',
      about: 'The brand with its variables, the pages on the board, and the examples the owner gave',
      run: (_, desk) => show(desk),
      // The last cell is falsy for a page whose file is there; the cast to string[] hides that
      // from the type checker. The parts about marks and examples appear only when there are any.
      print: ({ brand, pages, marks, references }) =>
        lines(
          brandText(brand),
          '\nPages on the design board:',
          table(
            pages.map(
              ({ title, path, width, height, missing }) =>
                [path, title, `${width} × ${height}`, missing && 'its file is gone'] as string[],
            ),
            'There are none yet. `brimlet design create <title>` makes one.',
          ),
          marks.length > 0 &&
            lines('\nWhat the owner marked on the board ("->" leads to another page):', ...marks),
          references.length > 0 && lines('\nExamples from the owner; look at them first:', ...references),
        ),
    }),
    command<{ title: string; path: string }>({
      usage: 'design create <title...>',
      about: 'Put an empty page on the board, ready to be drawn',
      only: 'builder',
      options: { '--app <id>': 'the app it belongs to, the one whose folder you are in unless named' },
      // Without `--app` the app comes from the place one stands in, and may be undefined there.
      async run(input, desk) {
        const { created } = await desk.post('/design-pages/blank', {
          projectId: needProject(desk.place),
          title: input.need('title'),
          appId: input.text('app') ?? desk.place.appId,
        });
        return { title: created.title, path: fromHere(desk, created.path) };
      },
      print: ({ title, path }) => `"${title}" is on the design board. Draw it in ${path}.`,
    }),
    command<ShotsTaken['shots']>({
      usage: 'design shot [page]',
      about: 'Take a picture of a page, or of every page below this folder',
      options: {
        '--width <pixels>': 'of the window it is looked at in: 1440 unless named, 390 for a phone',
        '--height <pixels>': '900 unless named; what is further down is not in the picture',
      },
      // Takes one named page or all below the folder, and sends them in batches that wait for each
      // other. 50 pages go as 24, 24 and 2, and the shots keep that order.
      async run(input, desk) {
        // Without a known folder everything counts as below "/", so each drawn page of the board
        // is taken.
        const { cwd = '/' } = desk.place;
        const given = input.text('page');
        // A named page only has to be a file on this disk; it isn't looked up on the board.
        const files = given ? [findPage(cwd, given)] : await pagesBelow(desk, cwd);
        // Checked before the first request, so a wrong size costs no pictures. A size that isn't
        // given stays undefined.
        const [width, height] = ['width', 'height'].map((name) => sizeOf(name, input.text(name)));
        const shots: ShotsTaken['shots'] = [];
        for (let i = 0; i < files.length; i += SHOTS_AT_ONCE) {
          const taken = await desk.post('/design-shot', {
            projectId: needProject(desk.place),
            files: files.slice(i, i + SHOTS_AT_ONCE),
            width,
            height,
          });
          // The daemon names files relative to the root that comes with the same answer, so each
          // batch uses its own.
          const here = (path: string) => fromHere(desk, join(taken.root, path));
          // `out` is rewritten only where there is a picture, since `join` throws on undefined.
          shots.push(
            ...taken.shots.map((shot) => ({
              ...shot,
              file: here(shot.file),
              ...(shot.out && { out: here(shot.out) }),
            })),
          );
        }
        return shots;
      },
      print: (shots) =>
        lines(
          ...shots.map(({ file, out, error }) => (out ? `${file}: ${out}` : `${file}: no picture. ${error}`)),
        ),
      // One page without a picture is enough for exit code 1, though the others were taken and are
      // printed.
      exitCode: (shots) => (shots.every(({ out }) => out) ? 0 : 1),
    }),
    command({
      usage: 'design sync',
      about: "Write the brand's variables and rules into the folder of each app",
      only: 'builder',
      run: (_, desk) => desk.post(to('/projects/:projectId/design/sync', inProject(desk))),
      // `skipped` is tested first, because a count of zero would otherwise claim that the brand is
      // in place. Two folders with 3 and 0 written files give "3 files".
      print: ({ folders, skipped, detail }) => {
        if (skipped) return detail ?? 'This project has no brand yet, so there is nothing to write.';
        const written = folders.reduce((sum, folder) => sum + folder.written.length, 0);
        return written > 0
          ? `Wrote ${plural(written, 'file')}. The variables are in design/tokens.css of each app's folder.`
          : "The brand is in every app's folder already.";
      },
    }),
  ],
};

/** The whole path, since the daemon stands in another folder. */
function findPage(cwd: string, page: string): string {
  // A whole path is kept as it is; any other is taken from the caller's folder.
  const path = resolve(cwd, page);
  // Without `throwIfNoEntry: false` a missing file would end in Node's own error. So a missing
  // page and a folder both lead to this message.
  if (!statSync(path, { throwIfNoEntry: false })?.isFile()) throw misuse(`There is no page at ${path}.`);
  return path;
}

/**
 * Never returns an empty list, so `design shot` can't end with success and no picture.
 */
async function pagesBelow(desk: Desk, cwd: string): Promise<string[]> {
  const { pages } = await board(desk);
  // From /p/app, the page /p/app/design/a.html is "design/a.html" and stays, while /p/b/a.html is
  // "../b/a.html" and goes. Entries of another kind and pages whose file is gone are left out too.
  const drawn = pages.filter(
    ({ kind, missing, path }) => kind === 'page' && !missing && !relative(cwd, path).startsWith('..'),
  );
  if (drawn.length === 0) throw misuse('There is no page below this folder. Name the one you mean.');
  return drawn.map(({ path }) => path);
}

function sizeOf(name: string, text: string | undefined): number | undefined {
  if (text === undefined) return undefined;
  // Written as "not above zero" because text that is no number becomes NaN, and NaN would pass a
  // test for "zero or less". So "abc", "0" and "-5" are all refused.
  if (!(Number(text) > 0)) throw misuse(`--${name} takes a number of pixels.`);
  return Number(text);
}
