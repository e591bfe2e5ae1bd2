/** Icons of applications, programs and tabs by their display name: `url:` and an address, or PNG data in Base64. */
const icons = new Map<string, string>();

export function saveAppIcon(name: string, icon: string): void {
  icons.set(name, icon);
}

export const getAppIcon = (name: string): string | undefined => icons.get(name);

/** The icon as a picture's address. */
export const iconAddress = (icon: string): string =>
  icon.startsWith('url:') ? icon.slice(4) : `data:image/png;base64,${icon}`;
