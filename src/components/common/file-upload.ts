import { fileAddressOf, pathOfFileAddress } from '@/common/files/path-text.pure';
import { MOST_UPLOADED_BYTES } from '@/common/files/upload-limit';
import { formatUploadSize } from '@/common/text/byte-size.pure';
import { desktopApi } from '@/src/quarn-client/desktop-api';

/**
 * A file's whole content as a data address. Fails for one that was moved or changed since it was picked, and for one that
 * wouldn't be taken where it goes: to read a film would end the page.
 */
export const fileAsDataUrl = (file: File, most = MOST_UPLOADED_BYTES) =>
  new Promise<string>((done, fail) => {
    if (file.size > most)
      throw new Error(`“${file.name}” is larger than the ${formatUploadSize(most)} allowed.`);
    const reader = new FileReader();
    reader.onload = () => done(String(reader.result));
    reader.onerror = () =>
      fail(new Error(`“${file.name}” can’t be read any more. Attach it again, or remove it.`));
    reader.readAsDataURL(file);
  });

/**
 * Where agents of this computer open a file. One that lies nowhere, such as a pasted picture, is put into a folder first;
 * undefined when that can't be done, or when the file is gone by now.
 */
export async function pathOnThisComputer(file: File): Promise<string | undefined> {
  const desktop = desktopApi();
  const known = desktop?.getPathForFile(file);
  if (!desktop) return undefined;
  if (known) {
    const [found] = await desktop.classifyPaths([known]);
    return found?.type === 'unknown' ? undefined : known;
  }
  const [saved] = await desktop.attachBytes([
    { name: file.name, bytes: new Uint8Array(await file.arrayBuffer()) },
  ]);
  return saved?.path;
}

/** A recording or a film, which is too large for the cloud: whoever works on this computer opens it where it lies. */
export async function leftInPlace(file: File): Promise<{ url: string; path: string } | undefined> {
  const path = file.size > MOST_UPLOADED_BYTES ? await pathOnThisComputer(file) : undefined;
  return path === undefined ? undefined : { url: fileAddressOf(path), path };
}

/** Of such a file the cloud has no copy: fails when it is gone by the time it is sent. */
export async function checkInPlace(url: string, name: string): Promise<void> {
  const path = pathOfFileAddress(url);
  const [found] = path === null ? [] : ((await desktopApi()?.classifyPaths([path])) ?? []);
  if (found?.type === 'unknown')
    throw new Error(`“${name}” can’t be read any more. Attach it again, or remove it.`);
}
