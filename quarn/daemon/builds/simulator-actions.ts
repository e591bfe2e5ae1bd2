import { spawn } from 'node:child_process';
import { existsSync, readdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Platform, SimulatorDevice } from '@/common/apps/builds';
import { quotedFor } from '@/common/text/shell-quoting.pure';
import { agentPathEnv } from '@/quarn/cli/agent-path';
import { runAgentTool } from '@/quarn/cli/run-agent-tool';
import { pathKeyOf } from '@/quarn/daemon/shipping/git-env.pure';
import type { RunResult } from '@/system/run-process';
import { isSupportedSimUrl, lastLine, loopbackPortOf, parseSimctlDevices } from './simulator-parse.pure';
import {
  type AndroidTools,
  androidSdkRoot,
  androidTools,
  detectSimulators,
  missingForIos,
  NEEDS_ANDROID,
  resetSimulatorCache,
  runningAvds,
  runTool,
} from './simulators';

/** Shows an app on a phone of this computer, starting that first, and the one step that makes such a phone. */

const EXPO_GO_IOS_BUNDLE = 'host.exp.Exponent';
const EXPO_GO_ANDROID_PACKAGE = 'host.exp.exponent';
const BOOT_TIMEOUT_MS = 120_000;
const BOOT_POLL_MS = 1_500;
/** To be recognised in Android Studio's own list. */
const BRIMLET_AVD_NAME = 'Brimlet_Test_Phone';
const MINUTE = 60_000;

const TOOLS_GONE = 'The Android SDK tools have gone missing.';

export interface OpenRequest {
  platform: Platform;
  deviceId?: string;
  url: string;
}

export interface SimulatorOpened {
  ok: boolean;
  device?: SimulatorDevice;
  error?: string;
  /** What the tool said about it. */
  detail?: string;
  /** The caller can mend that. */
  code?: 'expo_go_missing';
}

export type SimulatorOutcome = { ok: true } | { ok: false; error: string };
export type Made = { ok: true; name: string } | { ok: false; error: string };
const refuse = (error: string) => ({ ok: false as const, error });

export async function openInSimulator({ platform, deviceId, url }: OpenRequest): Promise<SimulatorOpened> {
  if (!isSupportedSimUrl(url)) return refuse("That isn't a link a simulator can open.");
  const { available, reason, devices } = (await detectSimulators({ refresh: true }))[platform];
  const device =
    devices.find(({ id }) => id === deviceId) ?? devices.find(({ booted }) => booted) ?? devices[0];
  if (!available || !device) return refuse(reason ?? 'No simulator available.');
  const result = await (platform === 'ios' ? openOnIos(device, url) : openOnAndroid(device, url));
  resetSimulatorCache();
  return { device, ...result };
}

const detailOf = ({ stderr, error }: RunResult) => (stderr.trim() || error?.message)?.slice(0, 500);
const isExpoLink = (url: string) => new URL(url).protocol === 'exp:';

async function openOnIos({ id, booted }: SimulatorDevice, url: string): Promise<SimulatorOpened> {
  const simctl = (args: string[], timeoutMs: number) => runTool('xcrun', ['simctl', ...args], { timeoutMs });
  if (!booted) {
    const boot = await simctl(['boot', id], MINUTE);
    // Somebody else was quicker.
    if (!boot.ok && !/current state: booted/i.test(boot.stderr))
      return { ...refuse("Couldn't start the iOS Simulator."), detail: detailOf(boot) };
  }
  // Otherwise it runs without a window.
  await runTool('open', ['-a', 'Simulator', '--args', '-CurrentDeviceUDID', id], { timeoutMs: 15_000 });
  const isUp = await until(async () => {
    const list = await simctl(['list', 'devices', '-j'], 10_000);
    const runs = list.ok && parseSimctlDevices(list.stdout).some((one) => one.id === id && one.booted);
    // One that has only just started drops what it is sent.
    return runs && (await simctl(['spawn', id, 'launchctl', 'print', 'system'], 10_000)).ok;
  });
  if (!isUp) return refuse("The iOS Simulator didn't finish starting up.");
  if (isExpoLink(url) && !(await simctl(['get_app_container', id, EXPO_GO_IOS_BUNDLE], 10_000)).ok)
    return { ...refuse("Expo Go isn't installed in this simulator yet."), code: 'expo_go_missing' };
  const opened = await simctl(['openurl', id, url], 20_000);
  if (opened.ok) return { ok: true };
  return { ...refuse("The simulator wouldn't open your app."), detail: detailOf(opened) };
}

async function openOnAndroid(device: SimulatorDevice, url: string): Promise<SimulatorOpened> {
  const tools = androidTools();
  if (!tools.adb) return refuse(TOOLS_GONE);
  const { adb } = tools;
  if (!(await runningAvds(adb)).has(device.id)) {
    const problem = await startEmulator(tools, device.id);
    if (problem) return { ...refuse("Couldn't start the Android emulator."), detail: problem };
  }
  const serial = await readyAvd(adb, device.id);
  if (!serial) return refuse(NOT_READY);
  const to = (args: string[], timeoutMs: number) => runTool(adb, ['-s', serial, ...args], { timeoutMs });
  const port = loopbackPortOf(url);
  if (port) await to(['reverse', `tcp:${port}`, `tcp:${port}`], 10_000);
  if (isExpoLink(url)) {
    const app = await to(['shell', 'pm', 'path', EXPO_GO_ANDROID_PACKAGE], 10_000);
    if (!app.ok || !app.stdout.includes('package:'))
      return { ...refuse("Expo Go isn't installed in this emulator yet."), code: 'expo_go_missing' };
  }
  // The phone has a shell of its own, which reads the words again.
  const view = ['shell', 'am', 'start', '-a', 'android.intent.action.VIEW', '-d', quotedFor.posix(url)];
  const opened = await to(view, 20_000);
  if (opened.ok) return { ok: true, device: { ...device, booted: true } };
  return { ...refuse("The emulator wouldn't open your app."), detail: detailOf(opened) };
}

const NOT_READY = "The Android emulator didn't finish starting up.";

/** By which name `adb` reaches an emulator that is up. It is listed long before it can take anything, whoever has started it. */
const readyAvd = (adb: string, avd: string): Promise<string | undefined> =>
  until(async () => {
    const found = (await runningAvds(adb)).get(avd);
    const asked = ['-s', found ?? '', 'shell', 'getprop', 'sys.boot_completed'];
    return found && (await runTool(adb, asked, { timeoutMs: 8_000 })).stdout.trim() === '1'
      ? found
      : undefined;
  });

/** The phone stays when Brimlet is closed, like one that was started by hand. Answers why it can't start. */
const startEmulator = ({ emulator }: AndroidTools, avd: string) =>
  new Promise<string | undefined>((done) => {
    const child = spawn(emulator, ['-avd', avd], { detached: true, stdio: 'ignore', windowsHide: true });
    child.once('error', (error) => done(error.message));
    child.once('spawn', () => done(undefined));
    child.unref();
  });

/** Asks again and again until there is an answer, or nobody waits any longer. */
async function until<T>(ask: () => Promise<T>): Promise<T | undefined> {
  for (const end = Date.now() + BOOT_TIMEOUT_MS; Date.now() < end; await sleep(BOOT_POLL_MS)) {
    const answer = await ask();
    if (answer) return answer;
  }
  return undefined;
}

/** Puts an app on a phone that runs. */
export async function installAppInSimulator(
  platform: Platform,
  deviceId: string,
  artifact: string,
): Promise<SimulatorOutcome> {
  const options = { timeoutMs: 3 * MINUTE };
  const said = (result: RunResult) => detailOf(result)?.slice(0, 300) ?? '';
  if (platform === 'ios') {
    const result = await runTool('xcrun', ['simctl', 'install', deviceId, artifact], options);
    return result.ok ? { ok: true } : refuse(`The simulator refused the install. ${said(result)}`.trim());
  }
  const { adb } = androidTools();
  if (!adb) return refuse(TOOLS_GONE);
  if (!(await runningAvds(adb)).has(deviceId)) return refuse('That emulator is no longer running.');
  const serial = await readyAvd(adb, deviceId);
  if (!serial) return refuse(NOT_READY);
  // In place of what an install that broke off has left.
  const result = await runTool(adb, ['-s', serial, 'install', '-r', artifact], options);
  return result.ok ? { ok: true } : refuse(`The emulator refused the install. ${said(result)}`.trim());
}

const making = new Map<Platform, Promise<Made>>();

export const isMakingPhone = (platform: Platform) => making.has(platform);

/** That takes many minutes: whoever asks again meanwhile waits for the same phone. */
export function makePhone(platform: Platform): Promise<Made> {
  const known = making.get(platform);
  if (known) return known;
  const make = platform === 'ios' ? downloadIosRuntime : createAndroidEmulator;
  const phone = make().finally(() => making.delete(platform));
  making.set(platform, phone);
  return phone;
}

/** Not the newest system, and made for this computer's processor, so that it runs fast. */
const androidSystemImage = (arch: string = process.arch) =>
  `system-images;android-34;google_apis;${arch === 'arm64' ? 'arm64-v8a' : 'x86_64'}`;

async function createAndroidEmulator(): Promise<Made> {
  const sdk = androidSdkRoot();
  if (!sdk) return refuse(NEEDS_ANDROID);
  const manager = commandLineTool(sdk, 'sdkmanager');
  const maker = commandLineTool(sdk, 'avdmanager');
  if (!manager || !maker) {
    const name = 'Android SDK Command-line Tools';
    const fix = `Add "${name}" in Android Studio ▸ SDK Manager.`;
    return refuse(`The Android SDK is missing its command-line tools. ${fix}`);
  }
  // By name from their folder: on Windows they are batch files, which can't be started by themselves.
  const env = javaEnv([dirname(manager), dirname(maker)], await agentPathEnv());
  const image = androidSystemImage();
  // The owner asked for the phone, and with it for the system's licence.
  const accept = { env, input: 'y\n'.repeat(20), timeoutMs: 20 * MINUTE };
  const download = await runAgentTool('sdkmanager', [`--sdk_root=${sdk}`, image], accept);
  if (!download.ok) return refuse(reasonOf(download) ?? "Couldn't download the Android system image.");
  const phone = ['--name', BRIMLET_AVD_NAME, '--package', image, '--device', 'pixel_6', '--force'];
  const decline = { env, input: 'no\n', timeoutMs: 2 * MINUTE };
  const made = await runAgentTool('avdmanager', ['create', 'avd', ...phone], decline);
  if (!made.ok) return refuse(reasonOf(made) ?? "Couldn't create the emulator.");
  resetSimulatorCache();
  return { ok: true, name: BRIMLET_AVD_NAME };
}

const reasonOf = ({ stderr, stdout }: RunResult) => lastLine(stderr.trim() ? stderr : stdout);

function commandLineTool(sdk: string, name: string): string | undefined {
  const folder = join(sdk, 'cmdline-tools');
  const versions = existsSync(folder) ? readdirSync(folder).filter((version) => version !== 'latest') : [];
  return ['latest', ...versions]
    .map((version) => join(folder, version, 'bin', process.platform === 'win32' ? `${name}.bat` : name))
    .find(existsSync);
}

/** These tools are Java programs. Android Studio brings a Java; a developer's own goes first. */
function javaEnv(folders: readonly string[], env: NodeJS.Dict<string>, platform = process.platform) {
  const studio = 'Android Studio.app/Contents/jbr/Contents/Home';
  const shipped =
    platform === 'darwin'
      ? [join('/Applications', studio), join(homedir(), 'Applications', studio)]
      : platform === 'win32'
        ? ['C:\\Program Files', 'C:\\Program Files (x86)'].map((all) =>
            join(all, 'Android', 'Android Studio', 'jbr'),
          )
        : ['/opt/android-studio/jbr', join(homedir(), 'android-studio/jbr')];
  const java = platform === 'win32' ? 'java.exe' : 'java';
  const home = env.JAVA_HOME || shipped.find((folder) => existsSync(join(folder, 'bin', java)));
  const path = pathKeyOf(env);
  const first = home ? [...folders, join(home, 'bin')] : folders;
  return {
    ...env,
    ...(home && { JAVA_HOME: home }),
    [path]: [...first, env[path]].filter(Boolean).join(delimiter),
  };
}

async function downloadIosRuntime(): Promise<Made> {
  // Before several gigabytes that nothing could use.
  const missing = await missingForIos();
  if (missing) return refuse(missing);
  const result = await runTool('xcodebuild', ['-downloadPlatform', 'iOS'], { timeoutMs: 40 * MINUTE });
  const otherwise =
    "Couldn't download the iPhone simulator. You can also add one in Xcode ▸ Settings ▸ Components.";
  if (!result.ok) return refuse(reasonOf(result) ?? otherwise);
  resetSimulatorCache();
  return { ok: true, name: 'iOS Simulator' };
}
