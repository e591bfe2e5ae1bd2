import { count, id, optionalText, type Read, record, textOr, withMore } from './schema';

/** Where people find an app's installer. */
export const DesktopRelease = record({
  downloadUrl: id(),
  /** What installed apps read to find out that there is a newer one, and the folder it lies in. */
  updateUrl: optionalText(),
  updateBaseUrl: optionalText(),
  bytes: count(),
});

/** The last one of a system, as it is kept on this computer. */
export const PublishedInstaller = withMore(DesktopRelease, {
  /** The build it is of. */
  jobId: textOr(''),
  fileName: textOr(''),
  publishedAt: textOr(''),
});

export type DesktopRelease = Read<typeof DesktopRelease>;
export type PublishedInstaller = Read<typeof PublishedInstaller>;
