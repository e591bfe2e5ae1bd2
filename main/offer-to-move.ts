import { writeFile } from 'node:fs/promises';
import { messageOf } from '@/common/text/error-message.pure';
import { showBox } from '@/desktop/boxes';
import { app, dialog } from '@/desktop/runtime';

/**
 * Opened from its disk image or from Downloads, macOS runs the app from a place that can't be written, so it would never
 * update itself. Its owner is asked once; the file remembers that.
 */
export async function offerToMove(asked: string): Promise<void> {
  if (process.platform !== 'darwin' || !app.isPackaged || app.isInApplicationsFolder()) return;
  const isFirst = await writeFile(asked, '', { flag: 'wx' }).then(
    () => true,
    () => false,
  );
  if (!isFirst) return;
  const response = await showBox({
    type: 'question',
    message: 'Move Brimlet to your Applications folder?',
    detail: 'It can’t update itself from where it is now.',
    buttons: ['Move', 'Not Now'],
    defaultId: 0,
    cancelId: 1,
  });
  if (response !== 0) return;
  try {
    // It starts again from there by itself.
    app.moveToApplicationsFolder();
  } catch (error) {
    dialog.showErrorBox('Brimlet could not be moved', messageOf(error));
  }
}
