/** What kind of work a tool of a cloud agent does. The first rule that fits decides. */

interface Rule {
  /**
   * Several rules could fit one name, so the order of the tables matters wherever patterns
   * overlap.
   */
  category: string;
  /**
   * Compared whole and with regard to case.
   */
  names?: readonly string[];
  /** Names that begin so. */
  begins?: readonly string[];
  /** Names that hold this anywhere. */
  holds?: readonly string[];
}

/**
 * Separate words by exactly one space. A double space would add an empty string, and as a
 * beginning or a part that would match every name.
 */
const words = (text: string) => text.split(' ');

/** Tools of the connected computer, by what follows `bridge:`. */
const BRIDGE: readonly Rule[] = [
  {
    category: 'bridge-screen',
    names: words(
      'takeScreenshot captureRegion getScreenSize listDisplays getPixelColor seeScreen captureWindowScreenshot focusAndCaptureWindow takePageScreenshot',
    ),
  },
  { category: 'bridge-activity', names: words('showAgentActivityBorder hideAgentActivityBorder') },
  { category: 'bridge-input', names: words('getCursorInfo clickOnRef'), begins: words('mouse keyboard') },
  {
    category: 'bridge-window',
    names: words(
      'getActiveWindow listWindows focusWindow moveWindow resizeWindow minimizeWindow restoreWindow launchApp quitApp listApps',
    ),
  },
  {
    category: 'bridge-browser',
    names: words(
      'launchBrowser closeBrowser getCookies attachToExistingBrowser listBrowserProfiles listBrowserTabs listTabs switchTab closeTab navigateToUrl getPageContent clickElement typeIntoElement fillForm extractText executeJavaScript scrapeTable findElementsByText scrollPage',
    ),
    begins: ['browser'],
  },
  {
    category: 'bridge-file',
    names: words(
      'readFile writeFile listDirectory searchFiles createDirectory deleteFile moveFile fileInfo organizeFiles',
    ),
  },
  { category: 'bridge-terminal', names: words('runCommand runPython runNode') },
  {
    category: 'bridge-clipboard',
    names: words('readClipboardText writeClipboardText readClipboardImage'),
  },
  {
    category: 'bridge-notification',
    names: words('showNotification showAlert requestHumanInput showInputDialog'),
  },
  { category: 'bridge-network', names: words('checkConnectivity resolveHost getNetworkInterfaces') },
];

/**
 * Among patterns the earlier rule wins: config:file is config, because that rule stands before the
 * one that looks for file anywhere. Moving a rule can therefore change the category of names it
 * shares with another.
 */
const GENERAL: readonly Rule[] = [
  { category: 'hitl', names: ['human-in-the-loop'] },
  { category: 'composio', names: ['list-toolkits', 'execute-composio-tool'] },
  { category: 'config', begins: ['config:'] },
  {
    category: 'audio',
    names: words(
      'text_to_speech speech_to_text smart_voice_search sound_effects compose_music create_composition_plan audio_isolation voice_changer get_voice_details audio-understanding',
    ),
  },
  { category: 'video', names: ['video-understanding'] },
  {
    category: 'file',
    names: words('upload-file-storage get-document update-document summarize-files'),
    begins: ['e2b-'],
    holds: words('file folder directory'),
  },
  {
    category: 'research',
    names: words('parallel-web-search parallel-web-extract parallel-web-chat smart-tool-discovery'),
    holds: words('web-search web-extract web-chat'),
  },
  {
    category: 'code',
    names: words('execute-sql-query run-code-e2b-sandbox'),
    holds: words('run-command run-code'),
  },
  {
    category: 'browser',
    names: words('scrape-page batch-scrape extract-structured-data crawl-website'),
    begins: ['browser'],
  },
  {
    category: 'workflow',
    names: words('get-tools-by-toolkits get-tools-by-names get-raw-tool-by-slug'),
    holds: words('workflow node connection trigger'),
  },
  {
    category: 'database',
    names: words('manage-auth-tables get-project-storage-stats get-project-file-hierarchy'),
    holds: words('storage env'),
  },
  { category: 'presentation', names: ['export-slides-to-pdf'], holds: words('presentation slide') },
  { category: 'image', names: words('image_generation image-understanding'), holds: ['image'] },
  { category: 'memory', names: words('search-documents delete-documents-bulk'), holds: ['memory'] },
];

/** A tool that a rule names outright is never taken by the pattern of another. */
function sort(name: string, rules: readonly Rule[]): string | undefined {
  // Two passes over the rules: exact names first, patterns only if no rule names the tool. So
  // get-project-file-hierarchy ends up as database, although the pattern file belongs to an
  // earlier rule.
  const rule =
    rules.find(({ names }) => names?.includes(name)) ??
    rules.find(
      ({ begins, holds }) =>
        begins?.some((start) => name.startsWith(start)) || holds?.some((part) => name.includes(part)),
    );
  return rule?.category;
}

const OF_COMPUTER = 'bridge:';

/**
 * Gives a category for any input, so callers need no fallback of their own. The prefix decides
 * which table is searched, and the two are never mixed.
 */
export function toolCategoryOf(tool: string | null | undefined): string {
  if (!tool) return 'default';
  // Without the prefix only the general rules apply: a plain readFile is not found by its name
  // there, and its capital F does not match the pattern file, so it ends as default.
  if (!tool.startsWith(OF_COMPUTER)) return sort(tool, GENERAL) ?? 'default';
  // The prefix is cut off before the search, so bridge:mouseMove is looked up as mouseMove and
  // becomes bridge-input. A name that fits no rule still counts as work on the computer and gets
  // bridge-system, not default.
  return sort(tool.slice(OF_COMPUTER.length), BRIDGE) ?? 'bridge-system';
}
