/** One name for the session's cookie, whatever the addresses of page, page server and backend are. */
export const SESSION_COOKIE = 'brimlet-session';
