import type { PublishedInstaller } from '@/common/records/desktop-release';

/** Apps that are installed on computers and phones: how they are built, as the daemon tells the pages. */

export type Platform = 'android' | 'ios';
export type DesktopTarget = 'mac' | 'win' | 'linux';

/** Long work of a program, to be asked about while it runs. */
interface ChildJobRecord {
  id: string;
  status: 'running' | 'succeeded' | 'failed' | 'cancelled';
  startedAt: string;
  finishedAt?: string;
  output: string;
  error?: string;
}

export interface DesktopBuildJob extends ChildJobRecord {
  appId: string;
  target: DesktopTarget;
  /** With the owner's own certificate. */
  signed: boolean;
  /** The installer. */
  artifactPath?: string;
  artifactBytes?: number;
}

/** Says how an app's installers are made; it lies in the app's own code. */
export const INSTALLER_CONFIG_FILE = 'electron-builder.yml';

export interface DesktopTargets {
  current: DesktopTarget;
  targets: {
    target: DesktopTarget;
    available: boolean;
    reason: string | null;
    /** The last one that was published. */
    release?: PublishedInstaller;
    /** The build whose installer is on its way there. */
    uploading?: string;
  }[];
  /** Whether certificates are set up; never what they are. */
  signing: { mac: boolean; macNotarize: boolean; win: boolean };
  /** The app has a folder on this computer. */
  linked: boolean;
}

export interface MobileBuildJob extends ChildJobRecord {
  appId: string;
  platform: string;
  profile: string;
  /** The build goes on to the store. */
  submitted: boolean;
  artifactUrl?: string;
  buildUrl?: string;
}

/** Work on the app that people install once and that then follows every change. */
export interface EasJob extends ChildJobRecord {
  appId: string;
  kind: 'configure' | 'publish';
  updateGroupId?: string;
  /** The accounts of which the owner has to choose one. */
  needsAccountChoice?: string[];
}

export interface StartedJob {
  jobId: string;
  status: ChildJobRecord['status'];
}

/** The names under which `eas.json` describes the kinds of builds. */
export const BUILD_PROFILE = { direct: 'preview', store: 'production', testApp: 'development' } as const;

export interface ExpoAppConfig {
  name: string;
  version: string;
  iosBundleId: string | null;
  androidPackage: string | null;
  slug: string | null;
  icon: string | null;
  updatesUrl: string | null;
  easProjectId: string | null;
  runtimeVersion: string | { policy: string } | null;
}

export interface MobileAppConfig {
  config: ExpoAppConfig;
  /** What a build still lacks, in words such as "an app icon". */
  missing: Record<Platform, string[]>;
}

export interface ImageFacts {
  width: number;
  height: number;
  hasAlpha: boolean;
  format: 'png' | 'jpeg';
}

export interface IconProblem {
  code: string;
  message: string;
  blocking: boolean;
}

export interface AppIcon {
  icon: string | null;
  facts: ImageFacts | null;
  problems: IconProblem[];
  /** The picture itself, as an address. */
  preview?: string;
  /** Answered to a new one: whether it was kept. */
  saved?: boolean;
}

export const APPLE_TEAM_TYPES = ['INDIVIDUAL', 'COMPANY_OR_ORGANIZATION', 'IN_HOUSE'] as const;

/** Where the key lies with which a store lets the owner in. The key itself is never read here. */
export interface CredentialStatus {
  platform: Platform;
  path: string | null;
  present: boolean;
  pickedAt?: string;
  ascKeyId?: string;
  ascIssuerId?: string;
  appleTeamId?: string;
  appleTeamType?: string;
}

export interface UpdateReadiness {
  token: boolean;
  cli: boolean;
  packagesReady: boolean;
  configured: boolean;
  easProjectId: string | null;
  slug: string | null;
  account: string | null;
  missing: Record<Platform, string[]>;
  /** A build for iPhones signs itself, with nobody at the keyboard. */
  iosSigning: boolean;
  folder: string | null;
  installUrl: string | null;
  /** The phones that it is for. Builds of earlier versions don't tell. */
  installPlatform: Platform | null;
  builtAt: string | null;
  builtRuntime: string | null;
  /** The version that an update sent now would be for. */
  runtime: string | null;
}

export interface SimulatorDevice {
  id: string;
  name: string;
  /** Such as "iOS 17.4". */
  runtime?: string;
  booted: boolean;
}

export interface SimulatorAvailability {
  available: boolean;
  /** What to install or add, when there is none. */
  reason?: string;
  devices: SimulatorDevice[];
  /** One is being set up. */
  making?: boolean;
}

export type SimulatorSupport = Record<Platform, SimulatorAvailability>;

export interface ExpoGoInstall {
  id: string;
  platform: Platform;
  deviceId: string;
  status: 'downloading' | 'installing' | 'opening' | 'succeeded' | 'failed';
  sdkVersion: string;
  clientVersion: string;
  /** False: the app was made for another version, so it may not open. */
  matchedProjectSdk: boolean;
  totalBytes?: number;
  /** From 0 to 1. */
  progress?: number;
  error?: string;
  detail?: string;
}
