'use client';

import { PanelLeft, Search } from 'lucide-react';
import { usePathname, useRouter } from 'next/navigation';
import {
  type CSSProperties,
  type Dispatch,
  type ReactNode,
  type SetStateAction,
  Suspense,
  useEffect,
  useRef,
  useState,
} from 'react';
import { ApprovalFallback } from '@/src/components/approvals/approval-fallback';
import { pushedPath, sidebarProject } from '@/src/components/common/navigation.pure';
import { beginNewWork } from '@/src/components/common/new-work';
import { projectHref } from '@/src/components/common/page-links.pure';
import { ProjectOfPath } from '@/src/components/common/project-of-path';
import { RecentWorkProvider } from '@/src/components/common/recent-work';
import { cn, SkipLink } from '@/src/components/kit';
import { isApple, isShortcut, shortcutKey, shortcutLabel } from '@/src/components/kit/shortcut';
import { SpeakRegion } from '@/src/components/kit/speak';
import { passFocusToPage } from '@/src/components/kit/use-return-focus';
import { FirstRunQuestionnaire } from '@/src/components/onboarding/first-run-questionnaire';
import { ProjectSwitcher } from '@/src/components/organization/project-switcher';
import { VoiceEntry } from '@/src/components/voice/voice-entry';
import { desktopApi, quarnApi } from '@/src/quarn-client/desktop-api';
import { pinProject, useProjectStore } from '@/src/stores/project';
import { useDesktopShellStore } from '@/src/stores/shell';
import { BridgeBanner } from './bridge-banner';
import { CommandPalette, type PaletteTab } from './command-palette';
import { CommandStrip } from './command-strip';
import { FramePart } from './frame-part';
import { PageTitle } from './page-title';
import { ProjectSidebar } from './project-sidebar';
import { GlobalSidebar } from './sidebar';
import { SpokenNews } from './spoken-news';
import { UpdateBanner } from './update-banner';
import { useRenewedProject } from './use-renewed-project';

const OPEN_WIDTH = 204;
const COLLAPSED_WIDTH = 60;
/** On either side: there the window's own buttons take more than that. */
const COLLAPSED_PADDING = isApple() ? 11 : 0;

export function BrimletShell({
  children,
  hideHeader = false,
  hideBloom = false,
}: {
  children: ReactNode;
  hideHeader?: boolean;
  hideBloom?: boolean;
}) {
  const path = usePathname();
  const collapsed = useDesktopShellStore(({ sidebarCollapsed }) => sidebarCollapsed);
  const projectId = useProjectStore(({ id }) => id);
  const [palette, setPalette] = useState<PaletteTab | null>(null);
  const project = sidebarProject(path, projectId);
  const padding = collapsed ? COLLAPSED_PADDING : 0;
  const width = (collapsed ? COLLAPSED_WIDTH : OPEN_WIDTH) + 2 * padding;

  useRenewedProject();
  usePinnedProject();
  useShellKeys(setPalette);
  useDesktopNavigation();
  useFocusOnPage(path);

  return (
    <RecentWorkProvider limit={12}>
      <div className="flex h-full" style={{ '--shell-inset': `${width}px` } as CSSProperties}>
        <SkipLink to="page">Skip to the page</SkipLink>
        <aside
          aria-label="Sidebar"
          className={cn(
            'flex h-full shrink-0 flex-col overflow-hidden border-r transition-[width] duration-200 ease-(--bm-ease)',
            // Icons alone leave no room for scrollbars.
            collapsed && '**:[scrollbar-width:none]',
          )}
          style={{ width, paddingInline: padding }}
        >
          <WindowButtonsRoom />
          <FramePart name="The sidebar">
            {project ? (
              <ProjectSidebar projectId={project} collapsed={collapsed} />
            ) : (
              <GlobalSidebar collapsed={collapsed} />
            )}
          </FramePart>
          <div className={cn(collapsed && 'fixed bottom-1 left-(--shell-inset) z-30 w-64')}>
            <UpdateBanner />
          </div>
        </aside>
        {/* Texts for screen readers stand further down than the page reaches: clipped, they don't let the window scroll. */}
        <div
          className={cn(
            'relative flex min-w-0 flex-1 flex-col overflow-clip bg-surface',
            !hideBloom && 'bg-[radial-gradient(48rem_16rem_at_50%_-9rem,var(--bm-blue-soft),transparent)]',
          )}
        >
          <FramePart name="The bar above the page">
            <TopBar bare={hideHeader} onSearch={() => setPalette('search')} />
          </FramePart>
          {/* Without a header of its own the page begins under the frame's controls; a message never does. */}
          <div className={cn(hideHeader && 'has-[>*]:pt-11')}>
            <BridgeBanner />
          </div>
          <main
            id="page"
            tabIndex={-1}
            // What stands in its middle doesn't move as it grows beyond the window.
            className="min-h-0 flex-1 overflow-y-auto outline-none has-[>.mx-auto]:[scrollbar-gutter:stable] after:block after:h-[var(--questions-height,0px)] after:content-['']"
          >
            <ProjectOfPath projectId={project}>{children}</ProjectOfPath>
          </main>
        </div>
      </div>
      <FramePart name="A dialog" className="fixed right-2 bottom-2 z-50">
        {palette ? (
          <CommandPalette tab={palette} onTab={setPalette} onClose={() => setPalette(null)} />
        ) : null}
        <ApprovalFallback />
        <SpeakRegion />
        <Suspense>
          <SpokenNews />
          <PageTitle />
        </Suspense>
        <FirstRunQuestionnaire />
      </FramePart>
    </RecentWorkProvider>
  );
}

/**
 * Above the page: where one is, what the agents do, and the way to everything else. In a narrow window the project's
 * name needs the room more than the words of the buttons.
 */
function TopBar({ bare, onSearch }: { bare: boolean; onSearch: () => void }) {
  return (
    <header
      className={cn(
        'drag z-25 grid h-11 shrink-0 grid-cols-[1fr_auto_1fr] items-center px-3 max-[1000px]:grid-cols-[1fr_auto_auto]',
        // The handles of a document’s lines and tables lie over the page, and end here.
        bare
          ? 'pointer-events-none absolute inset-x-0 top-0 [&>*>*]:pointer-events-auto'
          : '[background:inherit]',
      )}
    >
      <div className="flex min-w-0 items-center gap-1">
        <SidebarToggle />
        {bare ? null : <ProjectSwitcher />}
      </div>
      <div>
        <CommandStrip />
      </div>
      <div className="flex justify-end">
        <VoiceEntry hidden={bare} />
        {bare ? null : (
          <button
            type="button"
            onClick={onSearch}
            className="bm-focus flex h-7.5 items-center gap-2 rounded-md px-2 text-muted-foreground transition-colors hover:bg-accent hover:text-foreground"
          >
            <Search aria-hidden="true" size={15} strokeWidth={1.75} />
            <span className="max-[1000px]:sr-only">Search</span>
            <span className="text-faint text-xs max-[1000px]:hidden">{shortcutLabel('K')}</span>
          </button>
        )}
      </div>
    </header>
  );
}

/** On a Mac the window's buttons stand in the page, except in full screen. Elsewhere they have a bar of their own. */
function WindowButtonsRoom() {
  const [isFull, setIsFull] = useState(false);
  useEffect(() => {
    const api = desktopApi();
    void api?.isFullScreen().then(setIsFull);
    return api?.onFullScreenChanged(setIsFull);
  }, []);
  return <div className={cn('drag shrink-0', isApple() && !isFull ? 'h-8' : 'h-2')} />;
}

function SidebarToggle() {
  const { sidebarCollapsed, toggleSidebar } = useDesktopShellStore();
  const label = sidebarCollapsed ? 'Show the sidebar' : 'Hide the sidebar';
  return (
    <button
      type="button"
      aria-label={label}
      title={label}
      onClick={toggleSidebar}
      className="bm-focus grid size-7.5 shrink-0 place-items-center rounded-md text-muted-foreground transition-colors hover:bg-accent hover:text-foreground"
    >
      <PanelLeft aria-hidden="true" size={16} strokeWidth={1.75} />
    </button>
  );
}

/** Keeps the daemon's scope at the project that the pages show. */
function usePinnedProject(): void {
  const project = useProjectStore();
  const { id, organization_id, name } = project;
  // biome-ignore lint/correctness/useExhaustiveDependencies: only these three reach the daemon
  useEffect(() => {
    void pinProject(project);
  }, [id, organization_id, name]);
}

function useShellKeys(setPalette: Dispatch<SetStateAction<PaletteTab | null>>): void {
  const router = useRouter();
  const projectId = useProjectStore(({ id }) => id);
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      // Whoever has the keyboard may know the key, as documents do that make a link of what is selected.
      if (event.defaultPrevented) return;
      if (!isShortcut(event) || event.altKey || event.shiftKey) return;
      const toggle = (tab: PaletteTab) => setPalette((shown) => (shown === tab ? null : tab));
      const go = (href: string) => {
        setPalette(null);
        router.push(href);
      };
      const actions: Record<string, () => void> = {
        k: () => toggle('search'),
        j: () => toggle('tasks'),
        n: () => {
          go(projectId ? projectHref(projectId) : '/projects');
          beginNewWork();
        },
        ',': () => go('/settings/general'),
      };
      const action = actions[shortcutKey(event)];
      if (!action) return;
      event.preventDefault();
      action();
    };
    window.addEventListener('keydown', onKey);
    return () => window.removeEventListener('keydown', onKey);
  }, [router, projectId, setPalette]);
}

/** What had the focus may be gone with its page: the keyboard then goes on in the new one. */
function useFocusOnPage(path: string): void {
  const shown = useRef(path);
  useEffect(() => {
    if (shown.current === path) return;
    shown.current = path;
    const busy = document.querySelector('[role=dialog], [role=menu]');
    if (!busy) passFocusToPage();
  }, [path]);
}

function useDesktopNavigation(): void {
  const router = useRouter();
  useEffect(() => quarnApi()?.onNavigate((path) => router.push(pushedPath(path))), [router]);
}
