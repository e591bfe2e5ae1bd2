/** A browser that the owner has open, as its process tells. */
export interface RunningBrowser {
  pid: number;
  name: string;
  executablePath: string;
  userDataDir?: string;
  debugPort?: number;
}

/** One row of the system's list of processes. */
export interface ListedProcess {
  pid: number;
  /** With its arguments, as far as the system tells where one ends. */
  command: string;
  /** Windows names it; elsewhere it is read from the command. */
  executablePath?: string;
}

/** The browsers that can be joined, by the name of their application; the first that runs is taken. */
const BROWSERS: readonly { name: string; image?: string }[] = [
  { name: 'Google Chrome', image: 'chrome.exe' },
  { name: 'Microsoft Edge', image: 'msedge.exe' },
  { name: 'Brave Browser', image: 'brave.exe' },
  { name: 'Arc', image: 'Arc.exe' },
  { name: 'Vivaldi', image: 'vivaldi.exe' },
  { name: 'Opera', image: 'opera.exe' },
  { name: 'ChatGPT Atlas', image: 'ChatGPT Atlas.exe' },
  { name: 'Chromium' },
  { name: 'Google Chrome Canary' },
];

/** Reads `ps aux`. */
export const readPsLines = (output: string): ListedProcess[] =>
  output.split('\n').flatMap((line) => {
    const row = /^\s*\S+\s+(\d+)(?:\s+\S+){8}\s+(.*)$/.exec(line);
    return row ? [{ pid: Number(row[1]), command: row[2]! }] : [];
  });

/** Reads the JSON of `Win32_Process` rows. */
export const readWindowsProcesses = (rows: unknown): ListedProcess[] =>
  (Array.isArray(rows) ? rows : []).flatMap(({ ProcessId, CommandLine, ExecutablePath }) =>
    typeof ProcessId === 'number' && typeof CommandLine === 'string' && typeof ExecutablePath === 'string'
      ? [{ pid: ProcessId, command: CommandLine, executablePath: ExecutablePath }]
      : [],
  );

/** The owner's browser among the processes. `filter` is a part of its name. */
export function findRunningBrowser(
  processes: readonly ListedProcess[],
  filter = '',
): RunningBrowser | undefined {
  const wanted = BROWSERS.filter(({ name }) => name.toLowerCase().includes(filter.toLowerCase()));
  for (const { name, image } of wanted) {
    for (const { pid, command, executablePath = macProgram(command, name) } of processes) {
      const isThis = executablePath?.endsWith(`/${name}`) || (image && hasImage(executablePath, image));
      // Its helpers, and browsers that another program has started for itself.
      if (!executablePath || !isThis || /--(type=|remote-debugging-pipe|headless)/.test(command)) continue;
      const port = Number(argument(command, 'remote-debugging-port'));
      const userDataDir = argument(command, 'user-data-dir');
      return {
        pid,
        name,
        executablePath,
        ...(userDataDir && { userDataDir }),
        ...(port && { debugPort: port }),
      };
    }
  }
  return undefined;
}

/** What is left of a browser that was quit: processes of the same bundle that work on the same data folder. */
export const leftoversOf = (
  processes: readonly ListedProcess[],
  { executablePath, userDataDir }: RunningBrowser,
): number[] => {
  const bundle = bundleOf(executablePath);
  return processes
    .filter(
      ({ command }) =>
        command.startsWith(`${bundle}/Contents/`) && argument(command, 'user-data-dir') === userDataDir,
    )
    .map(({ pid }) => pid);
};

/** The application that a program on macOS belongs to. */
export const bundleOf = (executablePath: string): string => executablePath.split('/Contents/MacOS/')[0]!;

const hasImage = (path: string | undefined, image: string) =>
  path?.toLowerCase().endsWith(`\\${image.toLowerCase()}`) ?? false;

/** Folders and programs have blanks in their names, so only the name tells where the program ends. */
function macProgram(command: string, name: string): string | undefined {
  const end = `/${name}.app/Contents/MacOS/${name}`;
  const at = command.indexOf(end);
  const program = command.slice(0, at + end.length);
  const after = command[program.length];
  // A second path in it would make this another program that was given the browser.
  const isWhole = command.startsWith('/') && !program.includes(' /') && (!after || after === ' ');
  return at >= 0 && isWhole ? program : undefined;
}

/** A value can hold blanks too, and ends where the next argument begins. */
const argument = (command: string, name: string): string | undefined =>
  new RegExp(`--${name}=(?:"([^"]*)"|(.*?)(?="|\\s--|\\s*$))`).exec(command)?.slice(1).find(Boolean);

/** By a piece of the name under which the system knows what opens web links. Longer names stand first. */
const SIGNATURES: readonly [piece: string, engine: 'chromium' | 'firefox' | 'webkit', browserId?: string][] =
  [
    ['com.google.chrome.canary', 'chromium', 'chrome-canary'],
    ['chromesshtm', 'chromium', 'chrome-canary'],
    ['com.google.chrome', 'chromium', 'chrome'],
    ['chromehtml', 'chromium', 'chrome'],
    ['com.microsoft.edge', 'chromium', 'edge'],
    ['msedgehtm', 'chromium', 'edge'],
    ['com.brave.browser', 'chromium', 'brave'],
    ['bravehtml', 'chromium', 'brave'],
    ['company.thebrowser.browser', 'chromium', 'arc'],
    ['vivaldi', 'chromium', 'vivaldi'],
    ['opera', 'chromium', 'opera'],
    ['chromium', 'chromium', 'chromium'],
    ['firefox', 'firefox'],
    ['safari', 'webkit'],
  ];

export interface DefaultBrowser {
  engine: 'chromium' | 'firefox' | 'webkit';
  /** Absent when nothing is known: that is no wish for Chrome. */
  browserId?: string;
}

export function matchBrowserSignature(handler: string): DefaultBrowser | undefined {
  const found = SIGNATURES.find(([piece]) => handler.toLowerCase().includes(piece));
  return found && { engine: found[1], ...(found[2] && { browserId: found[2] }) };
}

/** Reads what `defaults` prints of the programs that open links. */
export function readMacHandlers(output: string): DefaultBrowser | undefined {
  for (const piece of output
    .split(/LSHandlerPreferredVersions\s*=\s*\{[^}]*\};/)
    .join('')
    .split('{')) {
    const handler = /LSHandlerRoleAll\s*=\s*"?([^";]+)/.exec(piece)?.[1];
    const isForWeb = /LSHandlerURLScheme\s*=\s*"?https\b/.test(piece);
    const match = isForWeb && handler && matchBrowserSignature(handler);
    if (match) return match;
  }
  return undefined;
}

/** Reads what `reg` prints. */
export function readWindowsHandler(output: string): DefaultBrowser | undefined {
  const handler = /ProgId\s+REG_SZ\s+(\S+)/.exec(output)?.[1];
  return handler === undefined ? undefined : matchBrowserSignature(handler);
}
