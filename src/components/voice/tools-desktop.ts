/*
 * Gives the voice agent its tools for this computer: it can look at the screen, notify, list,
 * open, read and control things, largely through the desktop bridge. A tool gets parameters of
 * unknown type, checks the required ones first and answers in words, whether it worked or not. The
 * work itself runs in `orSay`, which turns a throw into such an answer. Where `permit` is used it
 * comes before the operation, because its throw is what stops the rest.
 */
import { recordOf, textOf } from '@/common/daemon/json.pure';
import { beginningOf } from '@/common/text/text-clamp.pure';
import { askPageServer } from '@/src/actions/page-server';
import { openExternalUrl } from '@/src/components/common/open-links';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { orSay, spoken } from './tool-host';
import type { VoiceTool } from './voice-client';

/** What the voice agent sees of this computer and does on it. */

type Done = { success: true } | { success: false; error: string };

/**
 * The voice agent lives in the cloud, so what others there need the owner's permission for, it needs too: the same
 * folders are closed to it, and the same questions are asked. `tool` is the name under which agents know the operation.
 */
async function permit(tool: string, params: Record<string, unknown>): Promise<void> {
  // A refusal becomes a throw, so callers must await this inside `orSay` and ahead of the
  // operation. Without the await the operation would go on while the question is still open.
  const answer = await desktopApi()?.voicePermit(tool, params);
  if (answer && !answer.success) throw new Error(answer.error);
}

/**
 * The mark is added only when something was cut: at a length of 500, a text of exactly 500
 * characters comes back whole, and one of 501 gets its beginning plus `more`.
 */
const cut = (text: string, length: number, more: string) =>
  text.length > length ? beginningOf(text, length) + more : text;

/** The words for what can go wrong between the screen and its description. */
interface Sight {
  /**
   * Used when the bridge is absent or hands over no picture.
   */
  noPicture: string;
  /**
   * Put before the server's own error text, if it sent one, when its answer isn't ok.
   */
  refused: string;
  /**
   * Used when the answer is ok but holds no description.
   */
  nothing: string;
  /**
   * Goes before the reason when something throws, a refused permission included.
   */
  failed: string;
}

const look = (query: string, words: Sight) =>
  orSay(words.failed, async () => {
    // Asked before the capture, so after a refusal no picture is taken or sent to the page server.
    await permit('takeScreenshot', {});
    const picture = await desktopApi()?.captureScreenshotLight();
    if (!picture?.screenshot) return words.noPicture;
    const answer = await askPageServer('/api/vision/describe-screen', {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ screenshot: picture.screenshot, query, activeWindow: null }),
    });
    // An error answer may have no JSON in it, so a body that can't be parsed counts as null and
    // the status check below still decides what is said.
    const reply = recordOf(await answer.json().catch(() => null));
    if (!answer.ok) return [words.refused, reply.error].filter(Boolean).join(' ');
    return textOf(reply.description) ?? words.nothing;
  });

/**
 * An absent answer counts as a failure too: without a bridge, quitting Notes gives `Failed to quit
 * Notes: Unknown error`.
 */
const said = (answer: Done | undefined, success: string, failure: string) =>
  answer?.success ? success : `${failure}: ${answer?.error || 'Unknown error'}`;

/**
 * `satisfies` checks each entry against `VoiceTool` and types its parameters, while the exact tool
 * names stay known to importers.
 */
export const desktopTools = {
  take_screenshot: () =>
    look('Describe what you see on this screen in detail.', {
      noPicture: 'Failed to capture screenshot.',
      refused: 'Screenshot captured but failed to analyze the image.',
      nothing: 'Screenshot captured but could not generate a description.',
      failed: 'Error',
    }),

  get_screen_context: () =>
    look(
      'Describe the current screen context: what application is open, what content is visible, and what the user appears to be working on.',
      {
        noPicture: 'Failed to capture screen context.',
        refused: 'Screen captured but failed to analyze.',
        nothing: 'Could not generate screen context description.',
        failed: 'Error',
      },
    ),

  describe_screen: ({ query }) =>
    look(spoken(query) || 'What is on the screen?', {
      noPicture: 'Failed to capture screen. Make sure screen recording permission is granted.',
      refused: 'Failed to analyze screen. Please try again.',
      nothing: 'Could not generate a description.',
      failed: 'Error describing screen',
    }),

  send_notification: ({ title, body }) =>
    orSay('Error', async () => {
      const answer = await desktopApi()?.sendNotification(spoken(title) || 'Brimlet', spoken(body));
      if (answer && 'error' in answer) throw new Error(answer.error);
      return 'Notification sent.';
    }),

  async open_application({ app_name }) {
    const name = spoken(app_name);
    if (!name) return 'Application name is required.';
    return orSay('Error opening application', async () => {
      await permit('openApplication', { appName: name });
      const answer = await desktopApi()?.localArtifactOpenInApp({
        location: name,
        action_type: 'open_application',
      });
      if (answer && !answer.success) throw new Error(answer.error);
      return `Opening ${name}.`;
    });
  },

  list_browser_tabs: () =>
    orSay('Error listing tabs', async () => {
      // An absent bridge is treated like an empty list, so both end in the same words.
      const tabs = (await desktopApi()?.listBrowserTabs()) ?? [];
      if (tabs.length === 0) return 'No browser tabs found.';
      return tabs
        .map(({ title, url, browser }, index) => `${index + 1}. ${title} — ${url} (${browser})`)
        .join('\n');
    }),

  list_running_apps: () =>
    orSay('Error listing apps', async () => {
      const apps = (await desktopApi()?.listApplications()) ?? [];
      // Joining an empty list gives an empty text, which is falsy, so `||` is enough to reach the
      // fallback.
      return apps.map(({ name }) => name).join(', ') || 'No running applications found.';
    }),

  list_windows: () =>
    orSay('Error listing windows', async () => {
      const windows = (await desktopApi()?.listWindows()) ?? [];
      return (
        windows.map(({ title }, index) => `${index + 1}. ${title}`).join('\n') || 'No open windows found.'
      );
    }),

  async open_url({ url }) {
    const given = spoken(url);
    if (!given) return 'URL is required.';
    // An address without a scheme gets https in front. A given http or https is kept, in capitals
    // too, because the match ignores case.
    const address = /^https?:\/\//i.test(given) ? given : `https://${given}`;
    return orSay('Error opening URL', async () => {
      // Checked before permission is asked, so the owner gets no question about an address that
      // can't be parsed. The completed address, not the given text, goes to both `permit` and the
      // opener, so what was asked about is what opens.
      if (!URL.canParse(address)) throw new Error(`${given} is no web address.`);
      await permit('openUrl', { url: address });
      openExternalUrl(address);
      return `Opening ${address} in your default browser.`;
    });
  },

  async list_directory({ path }) {
    const folder = spoken(path);
    if (!folder) return 'Path is required.';
    return orSay('Error listing directory', async () => {
      const answer = await desktopApi()?.voiceListFolder(folder);
      if (answer && !answer.success) throw new Error(answer.error);
      // A size of 0 is still told as `(0 bytes)`; only an undefined one is left out.
      const lines = answer?.entries.map(
        ({ name, type, size }) =>
          `${type === 'directory' ? '📁' : '📄'} ${name}${size === undefined ? '' : ` (${size} bytes)`}`,
      );
      return lines?.join('\n') || `No files found in ${folder}.`;
    });
  },

  async read_file({ path }) {
    const file = spoken(path);
    if (!file) return 'File path is required.';
    return orSay('Error reading file', async () => {
      const answer = await desktopApi()?.voiceReadFile(file);
      if (answer && !answer.success) throw new Error(answer.error);
      // An absent bridge and an empty file both end here, hence the wording that covers either.
      if (!answer?.content) return 'File is empty or could not be read.';
      return cut(answer.content, 2000, '\n... (truncated)');
    });
  },

  async quit_application({ app_name }) {
    const name = spoken(app_name);
    if (!name) return 'Application name is required.';
    return orSay('Error quitting application', async () => {
      await permit('quitApp', { name });
      return said(
        await desktopApi()?.voiceQuitApp(name),
        `Quit ${name} successfully.`,
        `Failed to quit ${name}`,
      );
    });
  },

  async focus_window({ title }) {
    const window = spoken(title);
    if (!window) return 'Window title is required.';
    return orSay('Error focusing window', async () => {
      await permit('focusWindow', { title: window });
      const answer = await desktopApi()?.voiceFocusWindow(window);
      return said(answer, `Focused window matching "${window}".`, 'Failed to focus window');
    });
  },

  read_clipboard: () =>
    orSay('Error reading clipboard', async () => {
      await permit('readClipboardText', {});
      const text = await desktopApi()?.voiceClipboardRead();
      return text ? `Clipboard contents: ${cut(text, 500, '... (truncated)')}` : 'Clipboard is empty.';
    }),

  async write_clipboard({ text }) {
    // Checked by type instead of through `spoken`, so the text is written just as it was given.
    // Spaces alone count as text; an empty string doesn't.
    if (typeof text !== 'string' || !text) return 'Text is required.';
    return orSay('Error writing to clipboard', async () => {
      await permit('writeClipboardText', { text });
      const answer = await desktopApi()?.voiceClipboardWrite(text);
      // The clipboard got the whole text; only the quote in this answer is shortened, to 100
      // characters.
      return said(answer, `Copied to clipboard: "${cut(text, 100, '...')}"`, 'Failed to write to clipboard');
    });
  },

  get_system_info: () =>
    orSay('Error getting system info', async () => {
      const info = await desktopApi()?.voiceSystemInfo();
      if (!info) return 'Could not retrieve system information.';
      const { memory_used_percent: used, memory_free_gb: free, memory_total_gb: total } = info;
      return [
        `Platform: ${info.platform} (${info.arch})`,
        `OS: ${info.release}`,
        `Hostname: ${info.hostname}`,
        `CPU: ${info.cpu}`,
        `Memory: ${used}% used (${free} GB free of ${total} GB)`,
        `Uptime: ${info.uptime_hours} hours`,
      ].join('\n');
    }),
} satisfies Record<string, VoiceTool>;
