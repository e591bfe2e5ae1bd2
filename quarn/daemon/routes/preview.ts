/*
 * Opens a preview for a file on this computer and tells where files made earlier lie now. For a
 * preview the path must be absolute, exist and not be of a private kind, in that order, before
 * previewAddressOf is called.
 */
import { stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { isAbsolute, relative } from 'node:path';
import { firstText, recordOf } from '@/common/daemon/json.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { refusedByPreview } from '@/quarn/daemon/design/preview-files.pure';
import { previewAddressOf, shownChangedAt } from '@/quarn/daemon/design/preview-server';
import { placesNow } from '@/quarn/daemon/runs/artifacts-now';
import { sentFields } from '@/quarn/daemon/server/relay';
import { Refusal, sendData, sendError } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { isInside } from '@/system/safe-path';

/** The address under which a page of this computer can be shown, and where files lie that were made here. */
export const previewRoutes = routes({
  'GET /preview': openPreview,
  'POST /made-files': { ownerOnly: 'look for files here', answer: findMade },
});

async function findMade(call: Call<'POST /made-files'>): Promise<void> {
  const { files } = await sentFields(call);
  // Anything but a list counts as an empty one, so a malformed body gets an answer and no error.
  const sent = (Array.isArray(files) ? files : []).map((file) => {
    const { path, madeAt } = recordOf(file);
    return { path: String(path), madeAt: firstText(madeAt) };
  });
  sendData(call.response, { places: await placesNow(sent) });
}

async function openPreview({ response, query }: Call<'GET /preview'>): Promise<void> {
  const path = query.get('path')?.trim() ?? '';
  if (!isAbsolute(path)) {
    throw new Refusal('Pass an absolute path to preview.');
  }
  // Every failure of stat counts as gone, also a folder that may not be entered.
  const found = await stat(path).catch(() => null);
  if (!found) {
    throw new Refusal('That file is not there any more.', 404);
  }
  if (isPrivate(path)) {
    // Its folder would be served with it, and nothing in there looks hidden from inside.
    throw new Refusal('A preview does not serve this kind of file.', 403);
  }
  try {
    const address = await previewAddressOf(path);
    const shown = await shownChangedAt(address.root);
    // Two times go out: when the file itself last changed, and what shownChangedAt gives for the
    // root that is served.
    sendData(response, { ...address, changedAt: found.mtimeMs, shownChangedAt: shown });
  } catch (error) {
    // Only trouble with opening the preview ends here. The refusals above are thrown outside the
    // try and keep their 403 or 404.
    sendError(response, 'internal', messageOf(error) || 'Could not open a preview.', 500);
  }
}

/**
 * Judges a path without its beginning. Inside the home folder that is the part below it, so
 * /home/me/.ssh/key is judged as .ssh/key and the folders above home don't count. Elsewhere only
 * the drive and the leading slashes go: C:\work\a.html becomes work\a.html.
 */
function isPrivate(path: string): boolean {
  const home = homedir();
  return refusedByPreview(
    isInside(home, path) ? relative(home, path) : path.replace(/^([a-z]:)?[\\/]+/i, ''),
  );
}
