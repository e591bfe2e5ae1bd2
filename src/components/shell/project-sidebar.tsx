'use client';

import { ArrowLeft, Plus } from 'lucide-react';
import { usePathname, useRouter } from 'next/navigation';
import { type ReactNode, useState } from 'react';
import { NewApp } from '@/src/components/apps/new-app';
import { PROJECT_SURFACES, SETTINGS_PAGES } from '@/src/components/common/navigation.pure';
import { channelHref, currentProjectChannelId, projectHref } from '@/src/components/common/page-links.pure';
import { buildItem, useRecentWork } from '@/src/components/common/recent-work';
import { stateNow, underWay } from '@/src/components/common/under-way.pure';
import { useTick } from '@/src/components/common/use-tick';
import { useProjectChannels } from '@/src/components/conversation/use-project-channels';
import { cn, Skeleton, useFirstRows, useScrolledTo } from '@/src/components/kit';
import { useConsoleFeed } from '@/src/quarn-client/use-console-feed';
import { useProjectStore } from '@/src/stores/project';
import { AccountMenu } from './account-menu';
import { ChannelDialog, ChannelInMenu, DeleteChannelDialog } from './channel-dialogs';
import { itemActivity } from './item-activity.pure';
import { FADING_LIST, NavHeading, NavItem } from './nav-item';
import { ShellIcon } from './shell-icon';
import { NewWork, RecentRow } from './sidebar';
import { useNumberKeys } from './use-number-keys';

/** The apps stand below them. */
const CHANNELS = 15;
const APPS = 20;

/** The left column on a project's own pages: its surfaces, channels and apps. */
export function ProjectSidebar({ projectId, collapsed }: { projectId: string; collapsed: boolean }) {
  const path = usePathname();
  // Empty while another project is the open one, so that the heading falls back to a neutral word
  // instead of showing the other project's name.
  const name = useProjectStore((project) => (project.id === projectId ? project.name : ''));
  // Until it is, the apps that are known are another project's.
  const isOpen = useProjectStore(({ id }) => id === projectId);
  const title = name || 'Project';

  return (
    <>
      {/* As high as the organization's name, so that what follows stands still from one sidebar to the other. */}
      <div className="flex h-10 shrink-0 flex-col justify-center px-3">
        <NavItem
          href="/home"
          label={title}
          tooltip="Back to all work"
          collapsed={collapsed}
          icon={<ArrowLeft aria-hidden="true" size={16} strokeWidth={1.75} className="shrink-0" />}
        />
      </div>
      <nav aria-label={title} className="flex flex-col gap-px px-3 pt-2">
        <NewWork collapsed={collapsed} href={projectHref(projectId)} />
        {PROJECT_SURFACES.map(({ id, short, icon }) => {
          // Compared with `startsWith` below, so a surface stays marked on the pages beneath it
          // too.
          const href = projectHref(projectId, id);
          return (
            <NavItem
              key={id}
              href={href}
              label={short}
              icon={<ShellIcon name={icon} />}
              active={path.startsWith(href)}
              collapsed={collapsed}
            />
          );
        })}
      </nav>
      <div className={cn(FADING_LIST, 'gap-4')}>
        <Channels projectId={projectId} collapsed={collapsed} />
        {isOpen ? <Apps projectId={projectId} collapsed={collapsed} /> : null}
      </div>
      <nav aria-label="More" className="px-3 pb-1">
        <NavItem
          href="/settings/project"
          label="Settings"
          icon={<ShellIcon name="settings" />}
          active={SETTINGS_PAGES.test(path)}
          collapsed={collapsed}
        />
      </nav>
      <AccountMenu collapsed={collapsed} />
    </>
  );
}

/**
 * The channel is kept as it was when its menu was used, so the dialog holds on to its id and name
 * even if the list is reloaded meanwhile. `Channels` uses null for no dialog.
 */
type Editing = { kind: 'new' } | { kind: 'rename' | 'delete'; channel: { id: string; name: string } };

/**
 * All three dialogs hang on the one `editing` value, so no two of them can be open together. The
 * list comes from `useProjectChannels`, and the console feed adds what is going on in each
 * channel.
 */
function Channels({ projectId, collapsed }: { projectId: string; collapsed: boolean }) {
  const router = useRouter();
  const path = usePathname();
  const { channels, error, loading, reload, create, rename, remove } = useProjectChannels(projectId);
  const { data: feed } = useConsoleFeed(projectId);
  const [editing, setEditing] = useState<Editing | null>(null);
  // Read from the path, not from a click. It marks the active row, keeps that row in the list, and
  // tells after a deletion whether the page has to be left.
  const open = currentProjectChannelId(path, projectId);
  // Empty until the feed is there. An app without an agent leaves a gap in the list, which is why
  // the rows read `run?.channelId`. A run in a channel marks it as working before `stateNow` is
  // asked.
  const runs = [...(feed?.unattached ?? []), ...(feed?.apps ?? []).map(({ agent }) => agent)];
  const close = () => setEditing(null);
  // `first` must hold the same objects as `channels`: the check below compares by reference, and
  // copies would make the open channel appear twice under one key.
  const [first, more] = useFirstRows(channels, CHANNELS);
  // Where somebody is stands there in any case.
  const current = channels.filter((channel) => channel.id === open && !first.includes(channel));

  return (
    <section aria-label="Channels" className="flex flex-col gap-px">
      {collapsed ? null : (
        <NavHeading action={<AddButton label="New channel" onClick={() => setEditing({ kind: 'new' })} />}>
          Channels
        </NavHeading>
      )}
      {[...first, ...current].map((channel) => (
        <ChannelInMenu
          key={channel.id}
          name={channel.name}
          href={channelHref(projectId, channel.id)}
          active={open === channel.id}
          state={
            runs.some((run) => run?.channelId === channel.id)
              ? 'working'
              : stateNow(underWay(feed), channel.id)
          }
          collapsed={collapsed}
          onRename={() => setEditing({ kind: 'rename', channel })}
          onDelete={() => setEditing({ kind: 'delete', channel })}
        />
      ))}
      {collapsed ? null : more}
      {loading ? <Skeleton className="mx-2 h-3.5 w-24" /> : null}
      {error && !collapsed ? (
        <p role="alert" title={error} className="px-2 text-faint text-xs">
          Channels can’t be read at the moment.{' '}
          <button type="button" onClick={reload} className="bm-focus rounded-sm text-link hover:underline">
            Try again
          </button>
        </p>
      ) : null}
      {editing?.kind === 'new' ? (
        <ChannelDialog
          onClose={close}
          onSave={async (name) => {
            // Only a channel that was really created has an id to go to. The failure is handed to
            // the dialog in either case, and without `data` the user stays on the current page.
            const { data, error: failure } = await create(name);
            if (data) router.push(channelHref(projectId, data.id));
            return failure;
          }}
        />
      ) : null}
      {editing?.kind === 'rename' ? (
        <ChannelDialog
          channel={editing.channel}
          onClose={close}
          onSave={(name) => rename(editing.channel.id, name)}
        />
      ) : null}
      {editing?.kind === 'delete' ? (
        <DeleteChannelDialog
          name={editing.channel.name}
          onClose={close}
          onDelete={async () => {
            // A failure goes back to the dialog before anything else happens, so nobody is moved
            // off the page of a channel that still exists.
            const failure = await remove(editing.channel.id);
            if (failure) return failure;
            // `replace` and not `push`, so that the Back button doesn't return to the page of the
            // deleted channel. Whoever is on another page stays there.
            if (open === editing.channel.id) router.replace(projectHref(projectId));
            return null;
          }}
        />
      ) : null}
    </section>
  );
}

function Apps({ projectId, collapsed }: { projectId: string; collapsed: boolean }) {
  const { apps, loading, incomplete, quarnAvailable } = useRecentWork();
  const { data: feed } = useConsoleFeed(projectId);
  // Asks for a running clock only while some app has an agent: the row of such an app can show an
  // elapsed time, which has to grow without new data arriving.
  const now = useTick(Boolean(feed?.apps.some(({ agent }) => agent)));
  const [adding, setAdding] = useState(false);
  const items = apps.map((app) => buildItem(app, projectId));
  // Gets the whole list in the order in which it is drawn, since the digits on the rows are
  // counted from that order: index 0 shows 1, index 8 shows 9, and later rows show none.
  useNumberKeys(items);
  const [shown, end] = useScrolledTo(items, APPS);
  // Has to stay below the hooks. React expects the same hooks in the same order on each render,
  // and returning above them would break that as soon as `quarnAvailable` changes.
  if (!quarnAvailable) return null;
  return (
    <section aria-label="Open an app" className="flex flex-col gap-px">
      {collapsed ? null : (
        <NavHeading action={<AddButton label="New app" onClick={() => setAdding(true)} />}>Apps</NavHeading>
      )}
      {shown.map((item, index) => (
        <RecentRow
          key={item.id}
          item={item}
          activity={itemActivity(item, feed, now)}
          shortcut={index < 9 ? index + 1 : undefined}
          collapsed={collapsed}
        />
      ))}
      {end}
      {apps.length === 0 && !loading && !collapsed ? (
        <p className="px-2 text-faint text-xs">
          {incomplete ? 'Apps can’t be read at the moment.' : 'No apps yet.'}
        </p>
      ) : null}
      {adding ? <NewApp projectId={projectId} onClose={() => setAdding(false)} /> : null}
    </section>
  );
}

/**
 * The plus sign is hidden from screen readers, so `aria-label` is what gives the button its name
 * there, while `title` shows the same words on hover.
 */
function AddButton({ label, onClick }: { label: string; onClick: () => void }): ReactNode {
  return (
    <button
      type="button"
      aria-label={label}
      title={label}
      onClick={onClick}
      className="bm-focus grid size-5.5 place-items-center rounded-sm text-muted-foreground hover:bg-accent hover:text-foreground"
    >
      <Plus aria-hidden="true" className="size-3.5" />
    </button>
  );
}
