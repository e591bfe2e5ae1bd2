/** One name for the session's cookie, whatever the addresses of page, page server and backend are. */
export const SESSION_COOKIE = 'brimlet-session';

/**
 * The header in which a page proves to the page server that it is the app's own. Cookies and addresses prove nothing: an
 * app that a page frames shares them, and has no window objects to ask for the key.
 */
export const PAGE_KEY_HEADER = 'x-brimlet-page-key';
