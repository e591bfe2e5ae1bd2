import { existsSync } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import { basename, extname } from 'node:path';
import { resolvePath } from '@/bridge/bridge-security';
import { paramTextOr } from '@/bridge/capabilities/params.pure';
import type { CapabilityModule } from '@/bridge/capabilities/types';
import type { CapabilityParams } from '@/common/bridge/bridge-types';
import { type DroppedFile, dropFile, listFileInputs, scriptOf } from './page-scripts.pure';
import { inPage, resolveTarget } from './read';
import { getPage } from './session';
import { browserSession } from './state';

const READY = { timeout: 10_000 };
const FILE_INPUT = 'input[type="file"]';
/** The whole file passes through the page's memory, several times over. */
const MAX_DROPPED = 50 * 1024 * 1024;

/** Files given to a page inside the page, so that no dialog of the system opens. */
export const uploads = {
  async uploadFile(params) {
    const page = await getPage();
    const target = targetIn(params);
    const filePaths = filesIn(params);
    const done = { success: true, filePaths, method: 'setInputFiles' };
    if (target) {
      await (await resolveTarget(page, target)).setInputFiles(filePaths, READY);
      return { ...done, target };
    }
    const inputs = page.locator(FILE_INPUT);
    const inputsFound = await inputs.count();
    if (inputsFound === 0) {
      throw new Error(
        'No <input type="file"> found on the page. Try using uploadFileViaChooser to click a button and intercept the file dialog.',
      );
    }
    await inputs.first().setInputFiles(filePaths, READY);
    return { ...done, target: FILE_INPUT, inputsFound };
  },

  async uploadFileViaChooser(params) {
    const page = await getPage();
    const target = targetIn(params);
    if (!target) {
      throw new Error('selector or ref is required — the element to click that triggers the file dialog');
    }
    const filePaths = filesIn(params);
    const element = await resolveTarget(page, target);
    const opened = page.waitForEvent('filechooser', READY);
    opened.catch(() => {}); // A failed click is what the agent hears of.
    await element.click(READY);
    const chooser = await opened;
    await chooser.setFiles(filePaths);
    return { success: true, target, filePaths, method: 'filechooser', isMultiple: chooser.isMultiple() };
  },

  async uploadFileDragDrop(params) {
    const { target, file } = await dropIn(params);
    const page = await getPage();
    const isRef = browserSession.refMap.has(target.replace(/^@/, ''));
    const zone = isRef ? await (await resolveTarget(page, target)).elementHandle(READY) : null;
    const dropped = await inPage(
      page,
      zone
        ? zone.evaluate(dropFile, { target, file })
        : page.evaluate(scriptOf(dropFile, null, { target, file })),
    );
    return droppedAt(target, file, dropped, 'dragdrop');
  },

  async findFileInputs() {
    const page = await getPage();
    const inputs = await inPage(page, page.evaluate(listFileInputs));
    return { inputs, count: inputs.length };
  },
} satisfies CapabilityModule;

/** What is dropped, and where. */
export async function dropIn(params: CapabilityParams): Promise<{ target: string; file: DroppedFile }> {
  const target = targetIn(params);
  if (!target) throw new Error('selector or ref is required — the drop zone element');
  const path = filesIn({ filePath: params.filePath })[0]!;
  if ((await stat(path)).size > MAX_DROPPED) {
    throw new Error(`"${path}" is larger than 50 MB. Use uploadFile for it.`);
  }
  const name = basename(path);
  return { target, file: { data: await readFile(path, 'base64'), name, type: guessMimeType(name) } };
}

export function droppedAt(target: string, { name, type }: DroppedFile, dropped: unknown, method: string) {
  if (dropped !== true) throw new Error(`Drop zone not found: ${target}`);
  return { success: true, target, filePath: name, method, mimeType: type };
}

const targetIn = ({ selector, ref }: CapabilityParams) => paramTextOr(selector, '') || paramTextOr(ref, '');

/** Policy has judged only texts, in this form, so nothing else may name a file. */
function filesIn({ filePath, filePaths }: CapabilityParams): string[] {
  const paths: unknown[] = Array.isArray(filePaths) ? filePaths : [filePath || filePaths];
  if (paths.length === 0 || !paths.every((path) => typeof path === 'string' && path !== '')) {
    throw new Error('Name the file by its absolute path in "filePath", or several in the list "filePaths".');
  }
  const files = (paths as string[]).map(resolvePath);
  const missing = files.find((path) => !existsSync(path));
  if (missing !== undefined) throw new Error(`File not found: ${missing}`);
  return files;
}

const MIME_TYPES: Readonly<Record<string, string>> = {
  pdf: 'application/pdf',
  doc: 'application/msword',
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  xls: 'application/vnd.ms-excel',
  xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  ppt: 'application/vnd.ms-powerpoint',
  pptx: 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
  txt: 'text/plain',
  md: 'text/markdown',
  csv: 'text/csv',
  json: 'application/json',
  xml: 'application/xml',
  html: 'text/html',
  htm: 'text/html',
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  svg: 'image/svg+xml',
  webp: 'image/webp',
  mp4: 'video/mp4',
  mp3: 'audio/mpeg',
  wav: 'audio/wav',
  zip: 'application/zip',
  tar: 'application/x-tar',
  gz: 'application/gzip',
};

const guessMimeType = (name: string): string =>
  MIME_TYPES[extname(name).slice(1).toLowerCase()] ?? 'application/octet-stream';
