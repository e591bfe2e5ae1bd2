/*
 * Reads macOS privacy permissions, asks the user for them and opens the settings page where they
 * are switched on. On macOS the answers come from `systemPreferences` at each call, and nothing is
 * cached here. Elsewhere the reading and requesting functions report everything as granted without
 * asking the system. Asking for all goes through microphone, camera, screen and accessibility in
 * turn and gathers the outcome in one shared results object, from which the closing message is
 * chosen.
 */
import type { PermissionRequestResults, SystemPermissions } from '@/common/channels/desktop';
import { messageOf } from '@/common/text/error-message.pure';
import { shell, systemPreferences } from '@/desktop/runtime';

/** What macOS lets an application do with the computer only once its user has said so. Other systems ask for nothing. */

const isMac = process.platform === 'darwin';
/**
 * With true macOS also shows its own prompt if the app isn't trusted yet; with false the state is
 * only read.
 */
const isTrusted = (ask: boolean) => systemPreferences.isTrustedAccessibilityClient(ask);

/** Without this leave macOS drops whatever is clicked and typed, and says nothing. */
export function assertMayControl(): void {
  if (isTrusted(true)) return;
  throw new Error(
    'Brimlet is not allowed to use your mouse and keyboard. Turn it on under System Settings > Privacy & Security > Accessibility, then try again.',
  );
}

/** By the names that pages use: the pane of macOS, and the page of the Windows settings. */
const PANES: Readonly<Record<string, readonly [mac: string, windows: string]>> = {
  microphone: ['Privacy_Microphone', 'privacy-microphone'],
  camera: ['Privacy_Camera', 'privacy-webcam'],
  screen_recording: ['Privacy_ScreenCapture', 'privacy'],
  accessibility: ['Privacy_Accessibility', 'privacy'],
};

export async function openPrivacySettings(section: string): Promise<void> {
  // `Object.hasOwn` keeps inherited names out: "constructor" is no pane and falls back to the
  // general privacy page, as does any unknown section.
  const [mac, windows] = (Object.hasOwn(PANES, section) && PANES[section]) || ['Privacy', 'privacy'];
  if (isMac) {
    await shell.openExternal(`x-apple.systempreferences:com.apple.preference.security?${mac}`);
  } else if (process.platform === 'win32') {
    await shell.openExternal(`ms-settings:${windows}`);
  } else {
    throw new Error('Unsupported platform');
  }
}

const NOT_REQUIRED = 'Not required on this platform';
const byHand = (permission: string) =>
  `Please enable ${permission} permission in System Preferences > Security & Privacy > Privacy > ${permission}, then restart the application.`;

export async function requestScreenAccess() {
  if (!isMac) return { granted: true, message: NOT_REQUIRED };
  const status = systemPreferences.getMediaAccessStatus('screen');
  // Only an undecided status leads to the settings. A denied one is answered at once as `granted:
  // false` with its status and without a message.
  if (status !== 'not-determined') return { granted: status === 'granted', status };
  await openPrivacySettings('screen_recording');
  return { granted: false, requiresManualSetup: true, message: byHand('Screen Recording') };
}

export function requestAccessibility() {
  if (!isMac) return { trusted: true, message: NOT_REQUIRED };
  if (isTrusted(false)) return { trusted: true };
  // The prompt doesn't hold up this call, so `trusted` tells the state at that moment, not what
  // the user decides afterwards.
  return { trusted: isTrusted(true), requiresManualSetup: true, message: byHand('Accessibility') };
}

export function readPermissions(): SystemPermissions {
  const read = (type: 'microphone' | 'camera' | 'screen') => {
    // Off macOS the status is "unknown" while `granted` is true, so callers must decide by
    // `granted`.
    const status = isMac ? systemPreferences.getMediaAccessStatus(type) : 'unknown';
    return { status, granted: !isMac || status === 'granted' };
  };
  return {
    platform: process.platform,
    microphone: read('microphone'),
    camera: read('camera'),
    screen: read('screen'),
    accessibility: { trusted: !isMac || isTrusted(false) },
  };
}

/** Asks for one after the other. What fails is told and doesn't keep the next from being asked for. */
export async function requestAllPermissions() {
  const results: PermissionRequestResults = {
    microphone: { granted: !isMac, error: null },
    camera: { granted: !isMac, error: null },
    screen: { granted: !isMac, error: null, requiresManualSetup: false },
    accessibility: { trusted: !isMac, error: null, requiresManualSetup: false },
  };
  // These are the very objects inside `results`, so what the attempts below write to them is what
  // the caller gets.
  const { microphone, camera, screen, accessibility } = results;
  // Awaiting inside the `try` catches both a rejected promise and a plain throw. The flags keep
  // whatever they held when the error came.
  const attempt = async (of: { error: string | null }, ask: () => unknown) => {
    try {
      await ask();
    } catch (error) {
      of.error = messageOf(error);
    }
  };
  if (isMac) {
    await attempt(microphone, async () => {
      microphone.granted = await systemPreferences.askForMediaAccess('microphone');
    });
    await attempt(camera, async () => {
      camera.granted = await systemPreferences.askForMediaAccess('camera');
    });
    await attempt(screen, async () => {
      screen.granted = systemPreferences.getMediaAccessStatus('screen') === 'granted';
      // Set before the settings are opened: if opening them fails, the error is noted and the need
      // for manual setup still stands.
      screen.requiresManualSetup = !screen.granted;
      if (!screen.granted) await openPrivacySettings('screen_recording');
    });
    await attempt(accessibility, () => {
      accessibility.trusted = isTrusted(true);
      accessibility.requiresManualSetup = !accessibility.trusted;
    });
  }
  const allGranted = microphone.granted && camera.granted && screen.granted && accessibility.trusted;
  const requiresManualSetup = screen.requiresManualSetup || accessibility.requiresManualSetup;
  return { results, allGranted, requiresManualSetup, message: summary(allGranted, requiresManualSetup) };
}

function summary(allGranted: boolean, requiresManualSetup: boolean): string {
  // Manual setup outranks a refusal: with the microphone denied and the screen not yet allowed,
  // the user reads about the settings, not about the denial.
  if (requiresManualSetup) {
    return 'Some permissions require manual setup in System Preferences. Please follow the prompts and restart the application.';
  }
  return allGranted
    ? 'All permissions granted successfully!'
    : 'Some permissions were denied. The AI Agent may have limited functionality.';
}
