/** How wide and high the areas of the workspace may get. All in pixels; `total` is the width of the workspace. */
export interface PanelWidths {
  sidebar: number;
  right: number;
}
export interface ShownPanels {
  sidebar: boolean;
  right: boolean;
}

export const START_WIDTHS: PanelWidths = { sidebar: 240, right: 500 };
export const START_TERMINAL_HEIGHT = 250;

const clamp = (value: number, least: number, most: number) => Math.max(least, Math.min(most, value));

export const draggedSidebar = (start: number, moved: number) => clamp(start + moved, 150, 400);
export const draggedTerminal = (start: number, moved: number) => clamp(start - moved, 100, 600);

export function draggedRight(start: number, moved: number, total: number, sidebar: number): number {
  return clamp(start - moved, 300, Math.max(300, total - sidebar - 320));
}

/** What the panels shrink to, so that the talk between them stays usable. */
export function fitPanels({ sidebar, right }: PanelWidths, shown: ShownPanels, total: number): PanelWidths {
  const others = (width: number, isShown: boolean) => (isShown ? width : 0) + 280;
  return {
    right: shown.right ? Math.max(300, Math.min(right, total - others(sidebar, shown.sidebar))) : right,
    sidebar: shown.sidebar ? Math.max(150, Math.min(sidebar, total - others(right, shown.right))) : sidebar,
  };
}
