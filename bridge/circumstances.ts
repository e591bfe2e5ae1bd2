import { lstatSync, statSync } from 'node:fs';
import type { CapabilityCall, Circumstances } from '@/common/bridge/bridge-types';
import { cutInside } from '@/common/bridge/request-description.pure';
import { visibleText } from '@/common/text/visible-text.pure';
import { resolvePath } from './bridge-security';
import type { WhichPage } from './capabilities/browser/page-scripts.pure';

/** The system's own box can't scroll. */
const MOST_OF_ADDRESS = 300;

/** `page` is the one that the call works on, where its parameters name none. */
export function circumstancesOf(call: CapabilityCall, page?: WhichPage): Circumstances {
  const loss = lossBy(call);
  const place = page?.url && `The page that is open: ${cutInside(visibleText(page.url), MOST_OF_ADDRESS)}`;
  return { notes: [loss, place].filter((note): note is string => Boolean(note)), isFinal: Boolean(loss) };
}

/** "Delete file" is also asked about a folder with years of work in it, and "Write file" about a file that is there. */
function lossBy({ capability, method, params: { path } }: CapabilityCall): string | undefined {
  if (capability !== 'filesystem' || typeof path !== 'string') return undefined;
  try {
    // A link is deleted as a link, but written through.
    if (method === 'deleteFile') {
      return lstatSync(resolvePath(path)).isDirectory()
        ? 'This is a folder. All that is in it is deleted for good.'
        : 'It is deleted for good, not put into the trash.';
    }
    if (method === 'writeFile' && statSync(resolvePath(path)).isFile())
      return 'There is such a file already. What it holds now is replaced for good.';
  } catch {
    // Nothing is there that could be lost.
  }
  return undefined;
}
