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
