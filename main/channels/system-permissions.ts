import {
  openPrivacySettings,
  readPermissions,
  requestAccessibility,
  requestAllPermissions,
  requestScreenAccess,
} from '@/bridge/capabilities/platform/system-permissions';
import type { PermissionRequests } from '@/common/channels/desktop';
import { messageOf } from '@/common/text/error-message.pure';
import { desktopCapturer } from '@/desktop/runtime';
import { answerPages } from '@/system/page-channels';

const PREVIEW = { width: 1280, height: 720 };

/** What pages ask of the system's permissions. No failure rejects a call. */
export function registerPermissionChannels(): void {
  answerPages<PermissionRequests>({
    'open-privacy-settings': (_page, section) =>
      attempt({}, async () => {
        await openPrivacySettings(section);
        return {};
      }),
    'request-screen-capture-access': () => attempt({ granted: false as const }, requestScreenAccess),
    'request-accessibility-access': () =>
      attempt({ trusted: false as const }, async () => requestAccessibility()),
    'check-system-permissions': () => attempt({}, async () => ({ permissions: readPermissions() })),
    'request-all-permissions': () => attempt({}, requestAllPermissions),

    'screen-recording:get-sources': async () => {
      try {
        const types = ['window', 'screen'] as ('window' | 'screen')[];
        const sources = await desktopCapturer.getSources({
          types,
          thumbnailSize: PREVIEW,
          fetchWindowIcons: true,
        });
        return sources.map(({ id, name, thumbnail, appIcon, display_id }) => ({
          id,
          name,
          thumbnail: thumbnail.toDataURL(),
          appIcon: appIcon && !appIcon.isEmpty() ? appIcon.toDataURL() : null,
          display_id,
        }));
      } catch (error) {
        console.error('[SCREEN-RECORDING] Failed to get sources:', error);
        return [];
      }
    },
  });
}

async function attempt<T extends object, F extends object>(
  failed: F,
  work: () => Promise<T>,
): Promise<({ success: true } & T) | ({ success: false; error: string } & F)> {
  try {
    return { success: true, ...(await work()) };
  } catch (error) {
    const message = messageOf(error);
    console.error('[PERMISSIONS]', message);
    return { success: false, error: message, ...failed };
  }
}
