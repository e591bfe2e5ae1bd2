import type { Unsaved } from '@/common/channels/shell';
import { desktopApi } from './desktop-api';

/** What would go with the page. Whoever keeps some says so, and nothing ends without a question. */
const holders = new Set<Unsaved>();
let watching = false;

export function tellUnsaved(holder: Unsaved, unsaved: boolean): void {
  if (!watching) {
    watching = true;
    window.addEventListener('beforeunload', (event) => {
      if (holders.size > 0) event.preventDefault();
    });
    window.addEventListener('pagehide', () => {
      if (holders.size > 0) void desktopApi()?.setUnsaved([]);
    });
  }
  if (holders.has(holder) === unsaved) return;
  if (unsaved) holders.add(holder);
  else holders.delete(holder);
  // The application asks for itself before it ends.
  void desktopApi()?.setUnsaved([...holders]);
}
