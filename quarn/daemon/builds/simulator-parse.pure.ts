import type { SimulatorDevice } from '@/common/apps/builds';
import { isRecord, parseRecord, recordOf, textOf } from '@/common/daemon/json.pure';

/** What the tools of Xcode and of the Android SDK print. */

const TABLET = /\b(ipad|tablet)\b/i;

/** The first is the one to open: what runs already, then phones, then the newest. */
export function sortDevices(devices: readonly SimulatorDevice[]): SimulatorDevice[] {
  const newest = new Intl.Collator('en', { numeric: true });
  return [...devices].sort(
    (a, b) =>
      Number(b.booted) - Number(a.booted) ||
      Number(TABLET.test(a.name)) - Number(TABLET.test(b.name)) ||
      newest.compare(b.runtime ?? '', a.runtime ?? '') ||
      a.name.localeCompare(b.name),
  );
}

/** Watches and televisions are left out, and so is a device whose system was deleted: it can't start. */
export function parseSimctlDevices(json: string): SimulatorDevice[] {
  const runtimes = recordOf(parseRecord(json)?.devices);
  const found = Object.entries(runtimes)
    .filter(([key, list]) => key.includes('SimRuntime.iOS-') && Array.isArray(list))
    .flatMap(([key, list]) => {
      const [, version] = /SimRuntime\.iOS-([\d-]+)$/.exec(key) ?? [];
      const runtime = version && `iOS ${version.replaceAll('-', '.')}`;
      return (list as unknown[]).filter(isRecord).flatMap((device) => {
        const [id, name] = [textOf(device.udid), textOf(device.name)];
        if (!id || !name || device.isAvailable === false) return [];
        return { id, name, ...(runtime && { runtime }), booted: device.state === 'Booted' };
      });
    });
  return sortDevices(found);
}

const linesOf = (output: string) =>
  output
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter(Boolean);

/** The emulator prints its own messages among the names. */
export const parseAvds = (output: string) => linesOf(output).filter((line) => /^[\w.-]+$/.test(line));

/** Emulators that answer; never a phone on a cable. */
export const parseAdbEmulators = (output: string) =>
  linesOf(output)
    .slice(1)
    .map((line) => line.split(/\s+/))
    .flatMap(([serial = '', state]) =>
      serial.startsWith('emulator-') && state === 'device' ? [serial] : [],
    );

const ADVICE = /metrics|^warning:|deprecated|^to learn more|^the .* binary can also be found|https?:\/\//i;

/** Why a tool failed. They end with notices; the cause stands above. */
export function lastLine(output: string): string | undefined {
  const lines = linesOf(output);
  return (lines.findLast((line) => !ADVICE.test(line)) ?? lines.at(-1))?.slice(0, 300);
}

/** What a simulator can open: pages, and projects in Expo Go. */
export function isSupportedSimUrl(text: string): boolean {
  return URL.canParse(text) && ['http:', 'https:', 'exp:'].includes(new URL(text).protocol);
}

/** The port of a server on this computer. An emulator has a "localhost" of its own. */
export function loopbackPortOf(text: string): number | undefined {
  const address = text.replace(/^exp:/i, 'http:');
  if (!URL.canParse(address)) return undefined;
  const { hostname, port } = new URL(address);
  return ['127.0.0.1', 'localhost'].includes(hostname) ? Number(port) || undefined : undefined;
}
