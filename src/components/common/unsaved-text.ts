import { desktopApi } from '@/src/quarn-client/desktop-api';

/** Text that would go with the page. Whoever keeps some says so, and nothing ends without a question. */
const holders = new Set<string>();
let watching = false;

export function tellUnsaved(holder: string, unsaved: boolean): void {
  if (!watching) {
    watching = true;
    window.addEventListener('beforeunload', (event) => {
      if (holders.size > 0) event.preventDefault();
    });
    window.addEventListener('pagehide', () => {
      if (holders.size > 0) void desktopApi()?.setUnsaved(false);
    });
  }
  const before = holders.size > 0;
  if (unsaved) holders.add(holder);
  else holders.delete(holder);
  // The application asks for itself before it ends.
  if (before !== holders.size > 0) void desktopApi()?.setUnsaved(!before);
}
