import { toast } from 'sonner';
import { messageOf } from '@/common/text/error-message.pure';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { openCollabFolder } from './folders';

/** Lets the user choose a folder of this computer and shows it. */
export async function chooseFolder(): Promise<void> {
  const desktop = desktopApi();
  try {
    const chosen = await desktop?.selectFolder();
    if (!desktop || !chosen?.path) return;
    await desktop.collabApproveDirectory(chosen.path);
    openCollabFolder(chosen.path, chosen.name);
  } catch (error) {
    toast.error(messageOf(error));
  }
}
