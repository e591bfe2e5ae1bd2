/*
 * Finds out which well-known macOS applications are installed and keeps them in a map under two
 * sorts of keys: what somebody wants to do, and the older name of a single application. The scan
 * fills a new map that replaces the empty one in one step; until then every lookup finds nothing.
 * Icons are then drawn from the application bundles one after another and written into the entries
 * already in use.
 */
import { existsSync } from 'node:fs';
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ResolvedApp } from '@/common/channels/files';
import { isRecord, parseJson } from '@/common/daemon/json.pure';
import { runProcess } from '@/system/run-process';

/**
 * The first name must equal the bundle's file name without ".app", since the scan compares just
 * that. A candidate without a legacy key can be reached only through an intent.
 */
type Candidate = readonly [macosAppName: string, displayLabel: string, iconKey: string, legacyKey?: string];

/** What people do with files, and the applications for it, the best one first. */
const INTENT_DEFINITIONS: Readonly<Record<string, readonly Candidate[]>> = {
  browser: [
    ['Google Chrome', 'Chrome', 'chrome', 'chrome'],
    ['Arc', 'Arc', 'chrome'],
    ['Safari', 'Safari', 'safari', 'safari'],
    ['Firefox', 'Firefox', 'browser'],
    ['Brave Browser', 'Brave', 'browser'],
  ],
  code_editor: [
    ['Cursor', 'Cursor', 'cursor', 'cursor'],
    ['Visual Studio Code', 'VS Code', 'vs-code', 'vs-code'],
    ['Zed', 'Zed', 'code_editor'],
    ['Sublime Text', 'Sublime Text', 'code_editor'],
  ],
  terminal: [
    ['iTerm', 'iTerm2', 'iterm2', 'iterm2'],
    ['Terminal', 'Terminal', 'terminal', 'terminal'],
    ['Warp', 'Warp', 'terminal'],
  ],
  file_manager: [['Finder', 'Finder', 'finder', 'finder']],
  image_viewer: [['Preview', 'Preview', 'preview', 'preview']],
  pdf_viewer: [
    ['Preview', 'Preview', 'preview', 'preview'],
    ['Adobe Acrobat Reader', 'Acrobat', 'preview'],
  ],
  spreadsheet: [
    ['Numbers', 'Numbers', 'numbers', 'numbers'],
    ['Microsoft Excel', 'Excel', 'numbers'],
  ],
  presentation: [
    ['Keynote', 'Keynote', 'keynote', 'keynote'],
    ['Microsoft PowerPoint', 'PowerPoint', 'keynote'],
  ],
  document_editor: [
    ['Pages', 'Pages', 'pages', 'pages'],
    ['Microsoft Word', 'Word', 'pages'],
  ],
};

/** Applications that are only ever asked for by name. */
const EXTRA_LEGACY: readonly Candidate[] = [
  ['Xcode', 'Xcode', 'xcode', 'xcode'],
  ['Figma', 'Figma', 'figma', 'figma'],
];

const appFolders = () => ['/Applications', join(homedir(), 'Applications')];

/**
 * Replaced as a whole by the scan, never added to, so that no reader meets a half-filled map.
 */
let resolvedMap: ReadonlyMap<string, ResolvedApp> = new Map();

/** The applications of this computer by key. The icons come a little later than the names. */
export const getResolvedMap = (): Record<string, ResolvedApp> => Object.fromEntries(resolvedMap);
export const resolveAppType = (key: string): ResolvedApp | undefined => resolvedMap.get(key);

/** Looks once which of the well-known applications are installed. Never fails. */
export async function initAppResolver(): Promise<void> {
  const installed = await scanInstalledApps();
  console.log(`[AppResolver] Scanned ${installed.size} apps in /Applications`);
  const apps = new Map<string, ResolvedApp>();
  // The first entry for a key wins. If both iTerm and Terminal are found, "terminal" is already
  // taken by the intent and means iTerm, so Terminal's own legacy key of the same name is passed
  // over.
  const enter = (key: string | undefined, candidate: Candidate | undefined) => {
    if (!key || !candidate || apps.has(key)) return;
    const [macosAppName, displayLabel, iconKey] = candidate;
    apps.set(key, { macosAppName, displayLabel, iconKey });
  };
  const present = (candidates: readonly Candidate[]) => candidates.filter(([name]) => installed.has(name));
  for (const [intent, candidates] of Object.entries(INTENT_DEFINITIONS)) {
    const found = present(candidates);
    enter(intent, found[0]);
    // Every installed candidate gets its legacy key, not just the best one: with Arc and Safari,
    // "browser" means Arc while "safari" still finds Safari.
    for (const candidate of found) enter(candidate[3], candidate);
  }
  for (const candidate of present(EXTRA_LEGACY)) enter(candidate[3], candidate);
  // Set before the icons are drawn, so that lookups needn't wait for them. The loop below changes
  // these same objects, which is how icons reach the map later.
  resolvedMap = apps;
  console.log('[AppResolver] Resolved map:', [...apps.keys()].join(', '));

  const icons = new Map<string, string | undefined>();
  for (const app of apps.values()) {
    const name = app.macosAppName;
    // Asks has, not get, so that an application without an icon isn't tried again. Preview can
    // stand under three keys, yet its icon is drawn once.
    if (!icons.has(name)) icons.set(name, await iconOf(name));
    const icon = icons.get(name);
    if (icon) app.iconDataUrl = icon;
  }
  console.log('[AppResolver] Icon extraction complete');
}

async function scanInstalledApps(): Promise<Set<string>> {
  // A folder that is missing or can't be read counts as empty. Only its top level is looked at.
  const listings = await Promise.all(appFolders().map((folder) => readdir(folder).catch(() => [])));
  return new Set(
    listings
      .flat()
      .filter((name) => name.endsWith('.app'))
      .map((name) => name.slice(0, -'.app'.length)),
  );
}

/**
 * One icon that fails is logged and left out, and the others still get theirs.
 */
const iconOf = (name: string) =>
  extractAppIcon(name).catch((error: unknown) => {
    console.error(`[AppResolver] Icon extraction failed for ${name}:`, error);
    return undefined;
  });

/**
 * Goes on to the second folder when the first yields no picture, be it for want of the
 * application, its icon file or the conversion.
 */
async function extractAppIcon(name: string): Promise<string | undefined> {
  for (const folder of appFolders()) {
    const icon = await iconFileOf(join(folder, `${name}.app`, 'Contents'));
    const png = icon && (await toPng(icon));
    if (png) return `data:image/png;base64,${png.toString('base64')}`;
  }
  return undefined;
}

/** Applications name their icon in their list of properties. */
async function iconFileOf(contents: string): Promise<string | undefined> {
  const plist = join(contents, 'Info.plist');
  if (!existsSync(plist)) return undefined;
  // A property list may be binary, so the system's plutil turns it into JSON on standard output.
  const { ok, stdout } = await runProcess('plutil', ['-convert', 'json', '-o', '-', plist]);
  const properties = ok ? parseJson(stdout) : undefined;
  const icon = isRecord(properties) ? properties.CFBundleIconFile : undefined;
  if (typeof icon !== 'string' || icon === '') return undefined;
  // The ending is optional in the property list: "AppIcon" and "AppIcon.icns" lead to the same
  // file.
  const file = join(contents, 'Resources', icon.endsWith('.icns') ? icon : `${icon}.icns`);
  return existsSync(file) ? file : undefined;
}

/**
 * Each call works in a new temporary folder, which is removed even when the conversion fails.
 */
async function toPng(icon: string): Promise<Buffer | undefined> {
  const folder = await mkdtemp(join(tmpdir(), 'brimlet-appicon-'));
  const png = join(folder, 'icon.png');
  try {
    await runProcess('sips', ['-s', 'format', 'png', '-z', '128', '128', icon, '--out', png]);
    // Whether the picture exists tells if sips succeeded. The await matters: without it the folder
    // would be removed while the file is still being read.
    return await readFile(png).catch(() => undefined);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
