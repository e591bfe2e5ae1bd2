import { useReload, useSharedRead } from '@/src/quarn-client/shared-read';

/** Reads something of the workspace on this computer, `address` being its place there, with its project. */
export function useWorkspaceRead<T>(address: string | null, read: () => Promise<T>) {
  const key = address && `workspace/${address}`;
  return {
    ...useSharedRead<T>(key, read, { about: { kind: 'workspace' } }),
    reload: useReload(key),
  };
}
