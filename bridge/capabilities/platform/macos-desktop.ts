import { readFile } from 'node:fs/promises';
import { isRecord, recordOf } from '@/common/daemon/json.pure';
import { agentsTurn } from '@/system/hands-off';
import { isCliAvailable, runCli, runCliJson, withTempFile } from './cli-runner';
import { displayFacts } from './desktop-services';
import type { Area, Direction, ScreenPoint } from './desktop-types';
import { partOf, readPicture } from './image-tools';

/** A tool that some have installed on their Mac: it sees and moves what is on the screen. */
const PEEKABOO = 'peekaboo';
const TIME_LIMIT_MS = 15_000;

let available: Promise<boolean> | undefined;

/** Asked once; a tool installed since then is found after the next start. */
export function isPeekabooAvailable(): Promise<boolean> {
  available ??= process.platform === 'darwin' ? isCliAvailable(PEEKABOO) : Promise.resolve(false);
  return available;
}

/** Runs one command of the tool. What macOS has not allowed it yet is said in words that help. */
export async function peekaboo(...args: (string | number)[]): Promise<string> {
  const words = args.map(String);
  const options = { args: words, timeout: TIME_LIMIT_MS, signal: agentsTurn() };
  const { stdout, stderr, exitCode } = await runCli(PEEKABOO, options);
  if (exitCode === 0) return stdout;
  const missing = missingPermission(stderr);
  throw new Error(
    missing
      ? `peekaboo: ${missing} permission required. Grant it in System Settings > Privacy & Security > ${missing}.`
      : `peekaboo ${words.join(' ')} failed (exit ${exitCode}): ${(stderr || stdout).trim()}`,
  );
}

export function missingPermission(complaint: string): string | undefined {
  if (/screen (recording|capture)/i.test(complaint)) return 'Screen Recording';
  return /accessibility/i.test(complaint) ? 'Accessibility' : undefined;
}

const pointText = ({ x, y }: ScreenPoint) => `${x},${y}`;

/** Clicks an element that the last annotated picture has named, or a point. */
export const peekabooClick = (
  at: string | ScreenPoint,
  { button = 'left', doubleClick = false }: { button?: string; doubleClick?: boolean } = {},
) =>
  peekaboo(
    'click',
    ...(typeof at === 'string' ? ['--on', at] : ['--coords', pointText(at)]),
    ...(button === 'right' ? ['--right'] : []),
    ...(doubleClick ? ['--double'] : []),
  );

export const peekabooDrag = (from: ScreenPoint, to: ScreenPoint) =>
  peekaboo('drag', '--from-coords', pointText(from), '--to-coords', pointText(to));

export const peekabooScroll = (direction: Direction, steps: number) =>
  peekaboo('scroll', '--direction', direction, '--amount', steps);

/** One key is pressed; several are held together. */
export const peekabooPress = (keys: readonly string[]) =>
  keys.length === 1 ? peekaboo('press', keys[0]!) : peekaboo('hotkey', '--keys', keys.join(','));

/** A PNG of one display, by its place in the order, or of the primary one. */
export const peekabooScreenshot = (screenIndex?: number): Promise<Buffer> =>
  withTempFile('.png', async (path) => {
    const screen = screenIndex === undefined ? [] : ['--screen-index', screenIndex];
    await peekaboo('image', '--mode', 'screen', '--retina', '--path', path, ...screen);
    return readFile(path);
  });

/** A part of the primary display. Its picture can have more pixels than the screen has points. */
export async function peekabooScreenshotRegion({ x, y, width, height }: Area): Promise<Buffer> {
  const full = readPicture(await peekabooScreenshot());
  const { displays, primaryId } = displayFacts();
  const points = displays.find(({ id }) => id === primaryId)!.size.width;
  const scale = full.getSize().width / points;
  const part = partOf(full, { x: x * scale, y: y * scale, width: width * scale, height: height * scale });
  if (!part) throw new Error('That area lies outside the screen.');
  return part.toPNG();
}

/** A picture of the screen together with the elements on it, each with a name to click it by. */
export const peekabooSee = (): Promise<{ png: Buffer; elements: unknown[] }> =>
  withTempFile('.png', async (path) => {
    const args = ['see', '--path', path, '--json'];
    const { stdout, stderr, exitCode } = await runCli(PEEKABOO, { args, timeout: 30_000 });
    if (exitCode !== 0) throw new Error(`peekaboo see failed (exit ${exitCode}): ${stderr || stdout}`);
    return { png: await readFile(path), elements: elementsIn(stdout) };
  });

function elementsIn(output: string): unknown[] {
  try {
    const answer: unknown = JSON.parse(output);
    const elements = Array.isArray(answer) ? answer : recordOf(answer).elements;
    return Array.isArray(elements) ? elements : [];
  } catch {
    return [];
  }
}

async function listed(name: 'apps' | 'windows', ...args: string[]): Promise<Record<string, unknown>[]> {
  const answer = recordOf(await runCliJson(PEEKABOO, { args: [...args, '--json'], timeout: TIME_LIMIT_MS }));
  const rows = recordOf(answer.data)[name];
  return Array.isArray(rows) ? rows.filter(isRecord) : [];
}

/** The running applications as the tool describes them. */
export const peekabooListApps = () => listed('apps', 'app', 'list');

/** The window that has the focus, if the tool can tell. */
export async function peekabooActiveWindow(): Promise<{ title: string; app: string } | null> {
  const app = (await peekabooListApps().catch(() => [])).find(({ is_active }) => is_active)?.name;
  if (typeof app !== 'string') return null;
  const [window] = await listed('windows', 'window', 'list', '--app', app).catch(() => []);
  return window ? { title: String(window.window_title ?? ''), app } : null;
}
