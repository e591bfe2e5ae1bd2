import { PAGE_KEY_HEADER } from '@/common/session-cookie';
import { desktopApi } from '@/src/quarn-client/desktop-api';

let key = '';

/** Asks the server of this page for something that it does only for the app's own pages. */
export async function askPageServer(path: string, init: RequestInit = {}): Promise<Response> {
  key ||= (await desktopApi()?.getPageKey()) ?? '';
  return fetch(path, { ...init, headers: { ...init.headers, ...(key && { [PAGE_KEY_HEADER]: key }) } });
}
