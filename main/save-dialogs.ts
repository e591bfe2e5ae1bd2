import { extname } from 'node:path';
import type { Session } from '@/desktop/runtime';

/**
 * Asks well where to put what a page hands over to be saved. By itself the runtime puts the file's inner address into the
 * title, and a name that is typed anew loses its ending.
 */
export function nameSaveDialogs(session: Session): void {
  session.on('will-download', (_event, file) => {
    const ending = extname(file.getFilename()).slice(1);
    const filters = ending ? [{ name: `${ending.toUpperCase()} file`, extensions: [ending] }] : [];
    file.setSaveDialogOptions({ title: 'Save File', filters });
  });
}
