import { mkdirSync } from 'node:fs';
import { dirname, isAbsolute, join, resolve, sep } from 'node:path';
import { parseJson } from '@/common/daemon/json.pure';
import type { DesignSyncResult } from '@/common/design/design-records';
import { AppFolders } from '@/common/records/app-folder';
import type { BrandFile } from '@/common/records/brand-file';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { resolveInsideSync } from '@/system/safe-path';
import { writeWholeFileSync } from '@/system/whole-file';
import { readBoardFile } from './board-files';
import { buildDesignMd, DESIGN_MD_PATH, HOUSE_RULES_PATH, hasBrand } from './design-md.pure';

/**
 * Puts a project's brand into the folders of its apps, where the agents that work there find it. The cloud makes the files from
 * the business settings; here they are only written, and nowhere but in `design/`.
 */

const ALLOWED_PREFIX = 'design/';

/** Where a file of the brand goes, or null when that isn't below `design/`, links followed. */
function safeDesignPath(folder: string, path: string): string | null {
  if (isAbsolute(path) || !path.startsWith(ALLOWED_PREFIX)) return null;
  if (!resolve(folder, path).startsWith(join(resolve(folder), 'design') + sep)) return null;
  return resolveInsideSync(folder, path) ?? null;
}

/** The folders of the project's apps on this computer, or null when they can't be told. */
export async function resolveProjectFolders(
  { upstream }: { upstream: UpstreamLike },
  projectId: string,
): Promise<string[] | null> {
  const { data } = await upstream.call({
    path: '/app-folders',
    query: { project: projectId },
    reads: AppFolders,
  });
  if (!data) return null;
  const paths = data.map((row) => row.local_path?.trim() ?? '');
  return [...new Set(paths.filter(isAbsolute))];
}

export function writeBrand(folder: string, files: readonly BrandFile[]): DesignSyncResult['folders'][number] {
  const report = { folder, written: [] as string[], unchanged: [] as string[], refused: [] as string[] };
  for (const { path, contents } of [...files, ...designMdFor(folder, files)]) {
    const place = safeDesignPath(folder, path);
    if (!place) {
      report.refused.push(path);
    } else if (readBoardFile(place) === contents) {
      // Written again, it would look like a change to git and to a running app.
      report.unchanged.push(path);
    } else {
      mkdirSync(dirname(place), { recursive: true });
      writeWholeFileSync(place, contents);
      report.written.push(path);
    }
  }
  return report;
}

/** Each folder's own, since its house rules are in it. */
function designMdFor(folder: string, files: readonly BrandFile[]): BrandFile[] {
  const tokens = parseJson(files.find(({ path }) => path.endsWith('tokens.json'))?.contents ?? '');
  if (!hasBrand(tokens)) return [];
  const rules = safeDesignPath(folder, HOUSE_RULES_PATH);
  const houseRules = rules ? readBoardFile(rules) : undefined;
  return [{ path: DESIGN_MD_PATH, contents: buildDesignMd({ tokens, houseRules }) }];
}
