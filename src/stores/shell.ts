import { useLayoutEffect } from 'react';
import { create } from 'zustand';
import { persist } from 'zustand/middleware';

interface DesktopShellState {
  sidebarCollapsed: boolean;
  toggleSidebar: () => void;
}

/** How the user keeps the frame. Read from storage once the page runs, so that it matches the server's. */
export const useDesktopShellStore = create<DesktopShellState>()(
  persist(
    (set) => ({
      sidebarCollapsed: false,
      toggleSidebar: () => set(({ sidebarCollapsed }) => ({ sidebarCollapsed: !sidebarCollapsed })),
    }),
    { name: 'brimlet-shell', skipHydration: true },
  ),
);

/** The frame has one form; pages that can stand in an older one ask which it is. */
export function useDesktopShellV2(): { enabled: boolean; resolved: boolean } {
  return { enabled: true, resolved: true };
}

interface ShellLook {
  hideHeader: boolean;
  hideBloom: boolean;
}

const PLAIN: ShellLook = { hideHeader: false, hideBloom: false };

export const useShellLookStore = create<ShellLook>()(() => PLAIN);

/** Lets a page have the whole height, or a ground of its own, for as long as it is shown. */
export function useShellLook({ hideHeader = false, hideBloom = false }: Partial<ShellLook>): void {
  useLayoutEffect(() => {
    useShellLookStore.setState({ hideHeader, hideBloom });
    return () => useShellLookStore.setState(PLAIN);
  }, [hideHeader, hideBloom]);
}
