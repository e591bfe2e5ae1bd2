import { mentionIcons } from '@/common/mentions/context-block.pure';

/** Icons of applications, programs and tabs by their display name: `url:` and an address, or PNG data in Base64. */
const icons = new Map<string, string>();

export function saveAppIcon(name: string, icon: string): void {
  icons.set(name, icon);
}

export const cachedAppIcon = (name: string): string | undefined => icons.get(name);

/** The icons that the mentions of a text carry, by label, for the task's record; the pages here know them from now on. */
export function extractMentionIcons(text: string): Record<string, string> | undefined {
  const found = mentionIcons(text);
  for (const [label, icon] of Object.entries(found ?? {})) saveAppIcon(label, icon);
  return found;
}
