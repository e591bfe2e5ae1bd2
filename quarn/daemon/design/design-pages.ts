import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join, relative, resolve } from 'node:path';
import { isRecord, parseJson } from '@/common/daemon/json.pure';
import type {
  BoardPlace,
  DesignFile,
  DesignGroup,
  DesignKind,
  DesignPage,
  ManifestHome,
  PageCreated,
  PageDeleted,
  PageRenamed,
  PagesRead,
  PagesWritten,
} from '@/common/design/design-records';
import { toSlashes } from '@/common/files/path-text.pure';
import { plainLetters } from '@/common/text/search-text.pure';
import { beginningOf } from '@/common/text/text-clamp.pure';
import { PAGES_MANIFEST } from '@/quarn/daemon/apps/app-source';
import { listProjectApps } from '@/quarn/daemon/apps/app-workspace';
import { segment } from '@/quarn/daemon/apps/folder-names.pure';
import { Refusal } from '@/quarn/daemon/server/respond';
import { resolveInsideSync } from '@/system/safe-path';
import { blankPage } from './blank-page.pure';
import { examine, placeInside, readBoardFile, removeBoardFile, writeBoardFile } from './board-files';
import { compareNames, designKindOf, MAX_FILES, scanDesignFiles } from './design-walk';
import { isShot, shotPathFor } from './shot-signature';

/**
 * The pages on a project's design board. What is on a page lies in its own file; a small manifest beside the pages, one in
 * each app's folder and one for all others, says where they stand. Without any, they stand in one column.
 */

const BRAND = 'design/tokens.css';
const [PAGE_W, PAGE_H] = [1440, 900];
const [PICTURE_W, PICTURE_H] = [960, 600];
const GAP = 160;
const MAX_PAGES = MAX_FILES;
const MAX_TITLE = 120;
const MAX_ID = 120;
const [MIN_SIZE, MAX_WIDTH, MAX_HEIGHT] = [120, 6000, 12_000];

const sizeOf = (kind: DesignKind) =>
  kind === 'page' ? { width: PAGE_W, height: PAGE_H } : { width: PICTURE_W, height: PICTURE_H };
const between = (value: number, most: number) => Math.min(Math.max(value, MIN_SIZE), most);
const centred = (width: number) => Math.round(-width / 2);
const bottomOf = (places: readonly BoardPlace[]) => Math.max(0, ...places.map(({ y, height }) => y + height));
const label = (value: unknown, limit: number) =>
  typeof value === 'string' ? beginningOf(value.trim(), limit).trim() : '';
/** Paths differ most at their end. */
const idOfFile = (file: string) => file.slice(-MAX_ID).trim();

function titleFromFile(file: string): string {
  const name = file
    .split('/')
    .at(-1)!
    .replace(/(?<=.)\.[^.]*$/, '');
  const words = name.replace(/[-_]+/g, ' ').trim() || name;
  return beginningOf(words[0]!.toUpperCase() + words.slice(1), MAX_TITLE);
}

// Whose a page is

function manifestHomes(project: string): ManifestHome[] {
  const apps = listProjectApps(project)
    // An app that is only linked into the project lies elsewhere.
    .filter(({ path }) => resolveInsideSync(project, path))
    .map(({ dir, path, appId, appName }) => ({
      home: dir,
      manifestPath: join(path, PAGES_MANIFEST),
      appId,
      ...(appName && { appName }),
      syncs: true,
    }));
  return [...apps, { home: '', manifestPath: join(project, PAGES_MANIFEST), syncs: false }];
}

const folderOf = (project: string, { home }: ManifestHome) => join(project, home);

/** The nearest app folder above the file, else the project. */
function homeFor(homes: readonly ManifestHome[], file: string): ManifestHome {
  return homes
    .filter(({ home }) => home === '' || file === home || file.startsWith(`${home}/`))
    .reduce((one, other) => (other.home.length > one.home.length ? other : one));
}

// Reading

/** Puts every file that has no place yet below the one before it. A file that is saved again keeps its place. */
function derivePages(
  project: string,
  groups: readonly DesignGroup[],
  startY = 0,
  placed: ReadonlySet<string> = new Set(),
): DesignPage[] {
  const homes = manifestHomes(project);
  let y = startY;
  return [...groups]
    .sort((one, other) => compareNames(one.relative, other.relative))
    .flatMap(withoutShots)
    .filter(({ path }) => !placed.has(toProjectPath(project, path)))
    .slice(0, MAX_PAGES)
    .map(({ path, kind, modifiedAt }) => {
      const file = toProjectPath(project, path);
      const { home, syncs } = homeFor(homes, file);
      const size = sizeOf(kind);
      const place = { x: centred(size.width), y, ...size };
      y += size.height + GAP;
      return {
        id: idOfFile(file),
        title: titleFromFile(file),
        file,
        home,
        syncs,
        path,
        kind,
        ...place,
        modifiedAt,
      };
    });
}

/** A picture taken of a page would show the page a second time. */
function withoutShots({ files }: DesignGroup): DesignFile[] {
  const stem = ({ name }: DesignFile) => name.replace(/\.[^.]*$/, '');
  const pages = new Set(files.filter(({ kind }) => kind === 'page').map(stem));
  return files.filter((file) => !(file.kind === 'picture' && pages.has(stem(file)) && isShot(file.path)));
}

const toProjectPath = (project: string, path: string) => toSlashes(relative(project, path));

/** An entry as agents, people or the board wrote it; nothing when it is no page of this project. */
export function readManifestPage(
  project: string,
  entry: unknown,
  { home, syncs }: Pick<ManifestHome, 'home' | 'syncs'> = { home: '', syncs: false },
): DesignPage | undefined {
  if (!isRecord(entry) || typeof entry.file !== 'string' || !entry.file.trim()) return undefined;
  const path = resolve(project, home, entry.file.trim());
  if (!resolveInsideSync(project, path)) return undefined;
  const file = toProjectPath(project, path);
  if (!file) return undefined;
  const kind: DesignKind =
    entry.kind === 'page' || entry.kind === 'picture' ? entry.kind : (designKindOf(file) ?? 'picture');
  const found = examine(path);
  const number = (value: unknown, otherwise: number) =>
    Number.isFinite(value) ? (value as number) : otherwise;
  const size = sizeOf(kind);
  const width = number(entry.width, size.width);
  return {
    id: label(entry.id, MAX_ID) || idOfFile(file),
    title: label(entry.title, MAX_TITLE) || titleFromFile(file),
    file,
    home,
    syncs,
    path,
    kind,
    x: number(entry.x, centred(width)),
    y: number(entry.y, 0),
    width: between(width, MAX_WIDTH),
    height: between(number(entry.height, size.height), MAX_HEIGHT),
    ...(!found?.isFile() && { missing: true as const }),
    ...(found && { modifiedAt: found.mtimeMs }),
  };
}

/** Nothing for a manifest that can't be understood or names no page: the files themselves still show. */
function readManifest(project: string, home: ManifestHome): DesignPage[] | undefined {
  const manifest = parseJson(readBoardFile(home.manifestPath) ?? '');
  if (!isRecord(manifest) || !Array.isArray(manifest.pages)) return undefined;
  const pages = manifest.pages
    .slice(0, MAX_PAGES)
    .flatMap((entry) => readManifestPage(project, entry, home) ?? []);
  return pages.length > 0 ? pages : undefined;
}

export function readPages(project: string): PagesRead {
  const homes = manifestHomes(project);
  const files = new Set<string>();
  const ids = new Set<string>();
  /** The first to name a file wins. Links and requests go by the id, so no two pages share one. */
  const take = (pages: readonly DesignPage[]) =>
    pages.flatMap((page) => {
      if (files.has(page.file)) return [];
      let { id } = page;
      for (let n = 2; ids.has(id); n++) id = `${page.id.slice(0, MAX_ID - 4)}-${n}`;
      files.add(page.file);
      ids.add(id);
      return [{ ...page, id }];
    });

  const manifests = homes.map((home) => readManifest(project, home));
  const arranged = take(manifests.flatMap((pages) => pages ?? []));
  const source = manifests.some(Boolean) ? 'manifest' : 'folder';
  // What was drawn since stands below, never on top of what somebody has arranged.
  const startY = source === 'folder' ? 0 : bottomOf(arranged) + GAP;
  const others = take(derivePages(project, scanDesignFiles(project), startY, files));
  return { root: project, pages: [...arranged, ...others], source, homes };
}

// Writing

/** Takes the whole board: a page that isn't among `pages` loses its place. */
export function writePages(
  project: string,
  pages: readonly DesignPage[],
  { allowEmpty = false }: { allowEmpty?: boolean } = {},
): PagesWritten {
  const homes = manifestHomes(project);
  const written: PagesWritten['written'] = [];
  for (const home of homes) {
    const { manifestPath, syncs } = home;
    const own = pages.filter(({ file }) => homeFor(homes, file) === home);
    if (own.length === 0) {
      if (pages.length > 0 || allowEmpty) removeBoardFile(project, manifestPath);
      continue;
    }
    const entries = own.map(({ id, title, path, kind, x, y, width, height }) => ({
      id,
      title,
      file: toProjectPath(folderOf(project, home), path),
      kind,
      x: Math.round(x),
      y: Math.round(y),
      width: Math.round(width),
      height: Math.round(height),
    }));
    writeBoardFile(project, manifestPath, { version: 1, pages: entries });
    written.push({ manifestPath, count: entries.length, syncs });
  }
  return { written };
}

/** A new page below everything else, in the named app, else in the first one. */
export function createBlankPage(project: string, name: string, appId?: string): PageCreated {
  const read = readPages(project);
  const home =
    read.homes.find((one) => appId && one.appId === appId) ??
    read.homes.find(({ syncs }) => syncs) ??
    read.homes.at(-1)!;
  const title = label(name, MAX_TITLE) || 'Untitled page';
  const slug = segment(plainLetters(title), 'page').replace(/-+/g, '-').slice(0, 60);
  const folder = placeInside(project, join(folderOf(project, home), 'design', 'pages'));
  let path = join(folder, `${slug}.html`);
  for (let n = 2; existsSync(path); n++) path = join(folder, `${slug}-${n}.html`);
  mkdirSync(folder, { recursive: true });
  const hasBrand = existsSync(join(folderOf(project, home), BRAND));
  writeFileSync(path, blankPage(title, hasBrand), { flag: 'wx' });

  const id = `${slug}-${Date.now().toString(36)}`;
  const y = read.pages.length > 0 ? bottomOf(read.pages) + GAP : 0;
  const place = { x: centred(PAGE_W), y, ...sizeOf('page') };
  const entry = { id, title, file: toProjectPath(project, path), kind: 'page', ...place };
  const created = { ...readManifestPage(project, entry)!, home: home.home, syncs: home.syncs };
  writePages(project, [...read.pages, created]);
  return { ...readPages(project), created, home };
}

/** Only the title is the person's: links, other manifests and the history know the page by its file. */
export function renamePage(project: string, id: string, name: string): PageRenamed {
  const title = label(name, MAX_TITLE);
  if (!title) throw new Refusal('Give the page a title.');
  const { pages } = readPages(project);
  const renamed = { ...findPage(pages, id), title };
  writePages(
    project,
    pages.map((page) => (page.id === id ? renamed : page)),
  );
  return { ...readPages(project), renamed };
}

/** Takes the page from the board and from the disk, from where the next read would bring it back. */
export function deletePage(project: string, id: string): PageDeleted {
  const { pages } = readPages(project);
  const { title, file, path } = findPage(pages, id);
  writePages(
    project,
    pages.filter((page) => page.id !== id),
    { allowEmpty: true },
  );
  try {
    // A manifest may name any file of the project. One that is no design would not come back, so it stays.
    if (designKindOf(path) && resolveInsideSync(project, path)) {
      rmSync(path, { force: true });
      // The picture taken of it would stand in its place.
      if (isShot(shotPathFor(path))) rmSync(shotPathFor(path));
    }
  } catch (error) {
    console.warn(`[Brimlet Code] Could not delete the page file for ${id}:`, error);
  }
  return { ...readPages(project), deleted: { id, title, file } };
}

function findPage(pages: readonly DesignPage[], id: string): DesignPage {
  const page = pages.find((one) => one.id === id);
  if (!page) throw new Refusal('That page is not on this canvas.');
  return page;
}
