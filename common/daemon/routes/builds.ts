/*
 * Types the requests that build apps for desktop and mobile, publish them and send updates.
 * Starting something answers with a job at once, and the GET lines with a :jobId are then asked
 * how it is getting on. Two lines that several entries have in common are made once and reused,
 * and the table refers to them by method and path.
 */
import type {
  AppIcon,
  CredentialStatus,
  DesktopBuildJob,
  DesktopTarget,
  DesktopTargets,
  EasJob,
  MobileAppConfig,
  MobileBuildJob,
  Platform,
  StartedJob,
  UpdateReadiness,
} from '@/common/apps/builds';
import type { BuildEvent } from '@/common/records/build-event';
import type { DesktopRelease } from '@/common/records/desktop-release';
import { changes, looks, shows } from './line';

/**
 * Five entries use this line, and four of them chain their own `takes` onto it. That works only as
 * long as `takes` returns a new line: if it altered this one, the body of one request would turn
 * up in the others.
 */
const starts = changes('builds').gives<StartedJob>();
/**
 * The same for desktop and mobile. The answer can be false, so look at the value and not just at
 * whether an answer came.
 */
const cancels = changes('builds').gives<{ cancelled: boolean }>();

/**
 * Jobs are filed under builds, the icon and the app config under app-files. By isOldAfter a new
 * icon therefore makes reads of builds old as well, while starting a build leaves the icon and
 * config as they were read.
 */
export const buildsLines = {
  // desktop
  'GET /apps/:appId/desktop/targets': shows('builds').gives<DesktopTargets>(),
  'GET /apps/:appId/desktop/builds': shows('builds').gives<{ builds: DesktopBuildJob[] }>(),
  'POST /apps/:appId/desktop/build': starts.takes<{ target?: DesktopTarget }>(),
  'GET /apps/:appId/desktop/build/:jobId': shows('builds').gives<DesktopBuildJob>(),
  'POST /apps/:appId/desktop/build/:jobId/cancel': cancels,
  'POST /apps/:appId/desktop/build/:jobId/publish': changes('builds').gives<DesktopRelease>(),

  // mobile
  'GET /apps/:appId/mobile/credentials': shows('builds').gives<{ credentials: CredentialStatus[] }>(),
  'PUT /apps/:appId/mobile/credentials': changes('builds')
    .takes<Partial<Omit<CredentialStatus, 'present' | 'pickedAt'>>>({
      appleTeamId: null,
      ascIssuerId: null,
      ascKeyId: null,
    })
    .gives<{ credentials: CredentialStatus[] }>(),
  'GET /apps/:appId/mobile/icon': shows('app-files').asks<'platform'>().gives<AppIcon>(),
  'POST /apps/:appId/mobile/icon': changes('app-files')
    .asks<'platform'>()
    .takes<{ dataUrl: string; platform?: Platform; drawn?: boolean }>()
    .gives<AppIcon>(),
  'GET /apps/:appId/mobile/app-config': shows('app-files').gives<MobileAppConfig>(),
  'PUT /apps/:appId/mobile/app-config': changes('app-files')
    .takes<{ name?: string; version?: string; bundleId?: string; icon?: string }>({ bundleId: null })
    .gives<MobileAppConfig>(),

  // mobile_builds
  'POST /apps/:appId/mobile/build': starts.takes<{
    /**
     * No field here is required, so the types accept an empty body, and a missing platform has to
     * be expected.
     */
    platform?: Platform;
    profile?: string;
    submit?: boolean;
    expoToken?: string;
    credentialPath?: string;
  }>(),
  'GET /apps/:appId/mobile/builds': shows('builds').gives<{ builds: MobileBuildJob[] }>(),
  'GET /apps/:appId/mobile/build/:jobId': shows('builds').gives<MobileBuildJob>(),
  'POST /apps/:appId/mobile/build/:jobId/cancel': cancels,
  'POST /apps/:appId/mobile/waitlist': looks()
    .takes<{ email?: string; appName?: string; featureLabel?: string }>()
    .gives<{ ok: boolean }>(),
  'GET /apps/:appId/mobile/deploy-history': shows('builds')
    .asks<'limit'>()
    .gives<{ events: BuildEvent[]; available: boolean }>(),
  'GET /apps/:appId/mobile/updates/status': shows('app-files').gives<{
    configured: boolean;
    /**
     * Null stands for a missing address or project id. Both fields are in the answer even when
     * `configured` is false, so compare with null and not with undefined.
     */
    updatesUrl: string | null;
    easProjectId: string | null;
  }>(),
  'GET /apps/:appId/mobile/updates/readiness': shows('builds').gives<UpdateReadiness>(),
  'POST /apps/:appId/mobile/updates/prepare-cli': starts,
  'POST /apps/:appId/mobile/updates/setup': starts.takes<{ account?: string }>(),
  'POST /apps/:appId/mobile/updates/publish': starts.takes<{ message?: string }>(),
  'GET /apps/:appId/mobile/updates/jobs': shows('builds').gives<{ jobs: EasJob[] }>(),
  'GET /apps/:appId/mobile/updates/job/:jobId': shows('builds').gives<EasJob & { deepLink: string | null }>(),
};
