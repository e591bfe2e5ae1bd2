import { existsSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { recordOf } from '@/common/daemon/json.pure';
import { optional, optionalText, type Read, readAs, record, texts } from '@/common/records/schema';
import type { UpstreamResult } from '@/quarn/daemon/cloud/upstream';
import { brimletFile } from '@/system/home-paths';
import { readJsonFile, updateJsonFile } from '@/system/json-file';

/**
 * What the cloud said last of the apps on this computer. The cloud is the judge of whose an app is and where it lies; while
 * it is away, or slow, its last word counts. Nothing else is ever written here: markers in folders are not, since agents
 * can write those.
 */
const KnownApp = record({
  folder: optionalText(),
  /** Where it was before somebody moved it. */
  earlier: optional(texts()),
  projectId: optionalText(),
  organizationId: optionalText(),
  type: optionalText(),
  framework: optionalText(),
});
export type KnownApp = Partial<Read<typeof KnownApp>>;

const file = () => brimletFile('app-folders.json');
/** Earlier versions kept the folder alone. */
const readStored = (app: unknown): KnownApp =>
  typeof app === 'string' ? { folder: app } : (readAs(KnownApp, app) ?? {});

export async function readKnownApps(): Promise<Map<string, KnownApp>> {
  const stored = recordOf(await readJsonFile(file()));
  return new Map(Object.entries(stored).map(([id, app]) => [id, readStored(app)]));
}

/** What is lost of it is learned again with the next answer of the cloud. */
export async function rememberApps(news: ReadonlyMap<string, KnownApp>): Promise<void> {
  const known = await readKnownApps();
  const changed = [...news].filter(([id, app]) => {
    const before: Record<string, unknown> = { ...known.get(id) };
    return Object.entries(app).some(([field, value]) => value !== before[field]);
  });
  if (changed.length === 0) return;
  await updateJsonFile(file(), (stored) => {
    const old = recordOf(stored);
    return {
      ...old,
      ...Object.fromEntries(changed.map(([id, app]) => [id, renew(readStored(old[id]), app)])),
    };
  }).catch(() => {});
}

function renew(before: KnownApp, news: KnownApp): KnownApp {
  const { folder, earlier = [] } = before;
  const isMoved = folder && news.folder && folder !== news.folder && !existsSync(folder);
  return { ...before, ...news, ...(isMoved && { earlier: [...earlier, folder] }) };
}

/** A deleted app is nobody's: its last word goes with it. */
export async function forgetApp(appId: string): Promise<void> {
  if (!(await readKnownApps()).has(appId)) return;
  await updateJsonFile(file(), (stored) => {
    const { [appId]: _, ...others } = recordOf(stored);
    return others;
  }).catch(() => {});
}

/** Busy or out of reach. Any other refusal is its word. */
const isAway = ({ ok, status }: UpstreamResult) => !ok && (status >= 500 || status === 429 || status === 423);

const PATIENCE_MS = 2_000;
/** Whoever owes another answer for that long is hardly waited for: one request may need several. */
const LITTLE_PATIENCE_MS = 250;
let overdue = 0;

/** The cloud's word if it comes soon; nothing while it is away or takes its time. */
export async function soon<T>(
  asked: Promise<UpstreamResult<T> | undefined>,
): Promise<UpstreamResult<T> | undefined> {
  const answered = asked.catch(() => undefined);
  const patience = new AbortController();
  const late = sleep(overdue > 0 ? LITTLE_PATIENCE_MS : PATIENCE_MS, 'late' as const, patience).catch(
    () => undefined,
  );
  const answer = await Promise.race([answered, late]);
  patience.abort();
  if (answer !== 'late') return answer && !isAway(answer) ? answer : undefined;
  overdue++;
  void answered.then(() => overdue--);
  return undefined;
}
