/*
 * Answers with what `importFig` finds in one local design file, after checks that each refuse with
 * a reason of their own.
 */
import { existsSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import { anyText } from '@/common/daemon/json.pure';
import { importFig, isReadableDesignFile } from '@/quarn/daemon/design/design-import';
import { readFields } from '@/quarn/daemon/server/read-body';
import { Refusal, sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';

/** Looks for the brand's colours in a design file of this computer. The file stays here. */
export const designImportRoutes = routes({
  async 'POST /projects/:projectId/design/import'({ request, response }) {
    // A missing path becomes an empty text, which isn't absolute, so it gets the same refusal as a
    // bare `logo.fig`. The file type is checked before the disk is touched.
    const path = anyText((await readFields(request)).filePath)?.trim() ?? '';
    if (!isAbsolute(path)) throw new Refusal('Pass the full path to a design file.');
    if (!isReadableDesignFile(path)) throw new Refusal('That is not a Figma file — pick a .fig file.');
    if (!existsSync(path)) throw new Refusal('That file is not there any more.', 404);
    sendData(response, await importFig(path));
  },
});
