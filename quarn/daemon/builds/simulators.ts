/*
 * Finds the iOS simulators and Android emulators that this computer can show, by running the
 * platforms' own tools and giving what they print to the parsers. Both platforms are looked at
 * side by side, and the pair of answers is kept in one cache. Each side gives either devices or a
 * reason in words for the user. On Android the steps build on each other: the SDK's folder, its
 * two tools, the phones that were created, then which of them run.
 */
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { SimulatorAvailability, SimulatorSupport } from '@/common/apps/builds';
import { type RunOptions, runProcess } from '@/system/run-process';
import { ttlCache } from '@/system/ttl-cache';
import { parseAdbEmulators, parseAvds, parseSimctlDevices, sortDevices } from './simulator-parse.pure';

/** Which phones this computer can show. Most have none: then a reason says what to install. */

/** Short enough that a phone that somebody starts by hand shows up soon. */
const DETECT_TTL_MS = 15_000;

/**
 * The caller's options are spread last, so its own `timeoutMs` replaces the 20 seconds here.
 */
export const runTool = (program: string, args: readonly string[], options: RunOptions = {}) =>
  runProcess(program, args, { timeoutMs: 20_000, maxChars: 4 * 1024 * 1024, ...options });

const NEEDS_MAC = 'iOS simulators only run on a Mac.';
const NEEDS_XCODE = "Xcode isn't installed. The iOS Simulator comes with it.";
export const NEEDS_ANDROID = "Android Studio isn't installed. The emulator comes with it.";

const detected = ttlCache<void, SimulatorSupport>(DETECT_TTL_MS, async () => {
  // Neither half waits for the other, so a detection takes as long as the slower of the two.
  const [ios, android] = await Promise.all([detectIos(), detectAndroid()]);
  return { ios, android };
});

export const resetSimulatorCache = () => detected.forget();

export function detectSimulators({ refresh = false } = {}): Promise<SimulatorSupport> {
  if (refresh) detected.forget();
  return detected.get();
}

const none = (reason: string): SimulatorAvailability => ({ available: false, reason, devices: [] });

/** Why there can be no iOS simulator here. The command-line tools alone bring none. */
export async function missingForIos(): Promise<string | undefined> {
  if (process.platform !== 'darwin') return NEEDS_MAC;
  const { ok, stdout } = await runTool('xcode-select', ['-p'], { timeoutMs: 5_000 });
  // `xcode-select -p` prints the active developer folder:
  // /Applications/Xcode.app/Contents/Developer passes, /Library/Developer/CommandLineTools
  // doesn't.
  return ok && stdout.trim() && !stdout.includes('CommandLineTools') ? undefined : NEEDS_XCODE;
}

async function detectIos(): Promise<SimulatorAvailability> {
  const missing = await missingForIos();
  if (missing) return none(missing);
  const list = await runTool('xcrun', ['simctl', 'list', 'devices', 'available', '-j']);
  if (!list.ok) return none("Xcode is installed but its simulator tools didn't respond.");
  const devices = parseSimctlDevices(list.stdout);
  if (devices.length > 0) return { available: true, devices };
  return none('Xcode has no iOS simulator installed yet. You can add one in Xcode ▸ Settings ▸ Components.');
}

export function androidSdkRoot(env = process.env, platform = process.platform): string | undefined {
  const usual: Partial<Record<NodeJS.Platform, string | undefined>> = {
    darwin: join(homedir(), 'Library/Android/sdk'),
    win32: env.LOCALAPPDATA && join(env.LOCALAPPDATA, 'Android', 'Sdk'),
    linux: join(homedir(), 'Android/Sdk'),
  };
  // The environment wins over the usual place. A folder counts only with `platform-tools` inside,
  // so an ANDROID_HOME that points to a deleted SDK falls through to the next candidate.
  return [env.ANDROID_HOME, env.ANDROID_SDK_ROOT, usual[platform]].find(
    (folder) => folder && existsSync(join(folder, 'platform-tools')),
  );
}

export interface AndroidTools {
  sdk: string;
  adb: string;
  emulator: string;
}

/** The SDK's tools, or which part of them is missing. */
export function androidTools(): AndroidTools | { sdk?: string; adb?: undefined } {
  const sdk = androidSdkRoot();
  if (!sdk) return {};
  const suffix = process.platform === 'win32' ? '.exe' : '';
  const adb = join(sdk, 'platform-tools', `adb${suffix}`);
  const emulator = join(sdk, 'emulator', `emulator${suffix}`);
  // Three answers are possible, and `detectAndroid` tells them apart: nothing at all, an `sdk`
  // without `adb` when either tool is missing, or all three paths.
  return existsSync(adb) && existsSync(emulator) ? { sdk, adb, emulator } : { sdk };
}

async function detectAndroid(): Promise<SimulatorAvailability> {
  const tools = androidTools();
  if (!tools.sdk) return none(NEEDS_ANDROID);
  if (!tools.adb) {
    return none(
      'The Android SDK is missing its emulator or platform-tools. Add them in Android Studio ▸ SDK Manager.',
    );
  }
  const avds = parseAvds((await runTool(tools.emulator, ['-list-avds'])).stdout);
  if (avds.length === 0) {
    return none(
      'No Android emulator has been created yet. You can make one in Android Studio ▸ Device Manager.',
    );
  }
  const running = await runningAvds(tools.adb);
  // The id stays exactly as the emulator printed it, because `running` has the same names as its
  // keys. Only the name for display changes: Pixel_8_Pro becomes "Pixel 8 Pro". No runtime is
  // known here, so the order rests on booted, tablet and name.
  const devices = avds.map((id) => ({ id, name: id.replaceAll('_', ' '), booted: running.has(id) }));
  return { available: true, devices: sortDevices(devices) };
}

/** The emulators that run, by the name of their phone: each with the word by which the tools address it. */
export async function runningAvds(adb: string): Promise<Map<string, string>> {
  const running = new Map<string, string>();
  const { stdout } = await runTool(adb, ['devices'], { timeoutMs: 8_000 });
  for (const serial of parseAdbEmulators(stdout)) {
    const named = await runTool(adb, ['-s', serial, 'emu', 'avd', 'name'], { timeoutMs: 5_000 });
    // The answer can hold more than the name: of "Pixel_8\r\nOK" the first line is taken, and
    // trimming removes the "\r", with which no lookup would match.
    const name = named.stdout.split('\n')[0]?.trim();
    // When two emulators give the same name, the first serial stays. One that gives no name is
    // left out.
    if (name && !running.has(name)) running.set(name, serial);
  }
  return running;
}
