import { toast } from 'sonner';
import { mentionValueProper } from '@/common/mentions/mention-tokens.pure';
import { desktopApi } from '@/src/quarn-client/desktop-api';

const OPENABLE = ['http:', 'https:', 'mailto:'];

/** Only web and mail addresses. */
export const isOpenableUrl = (url: string | null | undefined): url is string =>
  OPENABLE.includes(URL.parse(url ?? '')?.protocol ?? '');

/** Opens an address in the system browser; in a plain browser in a new tab. */
export function openExternalUrl(url: string | null | undefined): void {
  if (!isOpenableUrl(url)) return;
  const desktop = desktopApi();
  if (desktop) desktop.openExternalUrl(url).catch(() => {});
  else window.open(url, '_blank', 'noopener');
}

/** Saves what stands at an address under a name; opens the address where that fails. */
export async function downloadFile(url: string | null | undefined, fileName: string): Promise<void> {
  if (!url) return;
  try {
    const answer = await fetch(url);
    if (!answer.ok) throw new Error(String(answer.status));
    saveAsFile(await answer.blob(), fileName);
  } catch {
    openExternalUrl(url);
  }
}

export function saveAsFile(content: Blob, fileName: string): void {
  const object = URL.createObjectURL(content);
  const link = Object.assign(document.createElement('a'), { href: object, download: fileName });
  document.body.append(link);
  link.click();
  link.remove();
  // The download begins on the next turn; until then the object has to exist.
  setTimeout(() => URL.revokeObjectURL(object), 1000);
}

/** Opens what a mention inside a text points at. */
export function openInlineMention(type: string, value: string): void {
  const desktop = desktopApi();
  if (!value) return;
  if (type === 'browser_tab') {
    const parts = mentionValueProper(value).split(' | ');
    const address = parts.length > 1 ? parts.at(-1)! : '';
    if (/^https?:\/\//.test(address)) openExternalUrl(address);
  } else if (type === 'file' || type === 'uploaded_file' || type === 'folder') {
    void tellFailure(desktop?.collabOpenInFinder(value));
  } else if (type === 'application') {
    const location = mentionValueProper(value);
    void tellFailure(desktop?.localArtifactOpenInApp({ location, action_type: 'open_application' }));
  }
}

/** A press that leads nowhere says so. */
export async function tellFailure(
  opening: Promise<{ success: true } | { success: false; error: string }> | undefined,
): Promise<void> {
  const answer = await opening?.catch(() => ({ success: false as const, error: '' }));
  if (answer && !answer.success) toast.error(answer.error || 'Couldn’t open that — it may have been moved.');
}
