import type { DesktopApi, QuarnApi, WindowApi } from '@/common/channels/window-api';

declare global {
  interface Window {
    quarnApi?: QuarnApi;
    desktopApi?: DesktopApi;
    versions?: WindowApi['versions'];
  }
}

/** The daemon's side of the window; undefined in a plain browser and on the page server. */
export function quarnApi(): QuarnApi | undefined {
  return typeof window === 'undefined' ? undefined : window.quarnApi;
}

/** The desktop's side of the window; undefined in a plain browser and on the page server. */
export function desktopApi(): DesktopApi | undefined {
  return typeof window === 'undefined' ? undefined : window.desktopApi;
}
