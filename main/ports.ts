/**
 * The browser extension and a page server that a developer runs by hand find the process at these
 * numbers, so they are fixed. A development run has its own, to live beside the installed app.
 */
export const PORT_CONFIG =
  process.env.NODE_ENV === 'development'
    ? { nextServer: 3333, extensionWebSocket: 9333, extensionTokenHttp: 9334 }
    : { nextServer: 51733, extensionWebSocket: 51734, extensionTokenHttp: 51735 };

// A test that plays the extension runs beside other apps.
const [webSocket, tokenHttp] = (process.env.BRIMLET_EXTENSION_PORTS ?? '').split(',').map(Number);
if (webSocket && tokenHttp) {
  Object.assign(PORT_CONFIG, { extensionWebSocket: webSocket, extensionTokenHttp: tokenHttp });
}

/** Where every window finds the app's pages. */
export const localhostUrl = `http://localhost:${PORT_CONFIG.nextServer}`;
