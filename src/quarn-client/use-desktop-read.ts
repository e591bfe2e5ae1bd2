'use client';

import { desktopApi } from './desktop-api';
import { type SharedReadOptions, useSharedRead } from './shared-read';

type Desktop = NonNullable<ReturnType<typeof desktopApi>>;

/** Reads something of this computer for a page; everyone with the same key shares it. Elsewhere there is nothing to read. */
export function useDesktopRead<T>(
  key: string | null,
  read: (desktop: Desktop) => Promise<T>,
  options: SharedReadOptions<T>,
) {
  return useSharedRead<T>(
    key,
    async () => {
      const desktop = desktopApi();
      return desktop ? read(desktop) : null;
    },
    options,
  );
}

/** What the owner lets agents do on this computer, in every project. */
export const useSecurityPolicy = () =>
  useDesktopRead('bridge/security', (desktop) => desktop.bridgeGetSecurity(), { about: { kind: 'bridge' } });
