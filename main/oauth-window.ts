import { app, BrowserWindow } from '@/desktop/runtime';
import { closeWhateverItHolds } from '@/desktop/windows';
import { offerContextMenu } from './context-menu';
import { areDeveloperToolsEnabled } from './window-open.pure';

type OAuthResult = { access_token: string; refresh_token: string } | { error: string };

/** The sign-in pages of providers, one at a time. */
export class OAuthWindows {
  private current: BrowserWindow | undefined;

  /**
   * Runs a provider's own sign-in page in a window without any access to the app, and takes the
   * session from the address it ends at. Never rejects, and never writes a token anywhere.
   */
  openOAuthWindow(address: string): Promise<OAuthResult> {
    this.current?.close();
    const window = new BrowserWindow({
      width: 500,
      height: 700,
      title: 'Sign in with Google',
      autoHideMenuBar: true,
      webPreferences: {
        contextIsolation: true,
        nodeIntegration: false,
        devTools: areDeveloperToolsEnabled(app.isPackaged),
      },
    });
    this.current = window;
    closeWhateverItHolds(window);
    offerContextMenu(window);
    const { webContents } = window;
    // Providers refuse pages that say they are embedded in an app.
    webContents.setUserAgent(webContents.getUserAgent().replace(/ Electron\/\S+/, ''));

    return new Promise((settle) => {
      const finish = (result: OAuthResult | undefined) => {
        if (!result) return;
        settle(result);
        if (!window.isDestroyed()) window.close();
      };
      // The tokens stand behind the "#", which navigation events don't tell.
      const look = () => finish(readFragment(webContents.getURL()));
      webContents.on('did-navigate', look);
      webContents.on('did-navigate-in-page', look);
      webContents.on('did-start-navigation', ({ url }) => finish(readRefusal(url)));
      webContents.on('will-redirect', ({ url }) => finish(readRefusal(url)));
      window.once('closed', () => {
        if (this.current === window) this.current = undefined;
        settle({ error: 'Authentication cancelled' });
      });
      window.loadURL(address).catch(() => {}); // Closing it ends the load; the page itself tells of errors.
    });
  }
}

function readFragment(url: string): OAuthResult | undefined {
  const fields = new URLSearchParams(URL.canParse(url) ? new URL(url).hash.slice(1) : '');
  const [access_token, refresh_token] = [fields.get('access_token'), fields.get('refresh_token')];
  if (access_token && refresh_token) return { access_token, refresh_token };
  return refusalOf(fields);
}

function readRefusal(url: string): OAuthResult | undefined {
  return URL.canParse(url) ? refusalOf(new URL(url).searchParams) : undefined;
}

function refusalOf(fields: URLSearchParams): OAuthResult | undefined {
  const error = fields.get('error');
  return error ? { error: fields.get('error_description') || error } : undefined;
}
