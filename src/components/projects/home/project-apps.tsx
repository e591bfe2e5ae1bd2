'use client';

import { LayoutGrid, Plus } from 'lucide-react';
import { useState } from 'react';
import type { AppRecord } from '@/common/apps/app-record';
import { appTypeMeta, statusBadge } from '@/common/apps/app-types.pure';
import { NewApp } from '@/src/components/apps/new-app';
import { Button, Skeleton, StatusDot } from '@/src/components/kit';
import { AppTypeIcon } from '@/src/components/shell/app-type-icon';
import { useRecentWork } from '@/src/components/shell/recent-work';
import { hasPage } from '@/src/constants/pages';
import { Section } from './section';

const PAGES = { '/quarn/workspace': 'Main app', '/quarn/dashboard': 'All apps' };
const DOT = { success: 'success', warning: 'working', danger: 'failed', neutral: 'idle' } as const;

/** The project's apps; a press asks the team about one. */
export function ProjectApps({ projectId, onPick }: { projectId: string; onPick: (app: AppRecord) => void }) {
  const { apps, loading, quarnAvailable } = useRecentWork();
  const [adding, setAdding] = useState(false);
  const dialog = adding ? <NewApp projectId={projectId} onClose={() => setAdding(false)} /> : null;
  if (apps.length === 0 && !loading) {
    return (
      <Section title="Apps">
        <div className="flex items-center gap-3 rounded-lg border border-dashed px-4 py-3.5">
          <LayoutGrid aria-hidden="true" className="size-5 shrink-0 text-faint" strokeWidth={1.6} />
          <div className="min-w-0 flex-1">
            <p className="font-medium">No apps in this project yet</p>
            <p className="text-muted-foreground">
              Add your first app in #general, or tell the AI agent what you need in the prompt box.
            </p>
          </div>
          {quarnAvailable ? (
            <Button size="sm" variant="outline" onClick={() => setAdding(true)}>
              <Plus aria-hidden="true" />
              New app
            </Button>
          ) : null}
        </div>
        {dialog}
      </Section>
    );
  }
  const links = Object.entries(PAGES).flatMap(([href, label]) => (hasPage(href) ? [{ href, label }] : []));
  return (
    <Section title="Apps" links={apps.length > 0 ? links : undefined}>
      <div className="-m-1 flex gap-2.5 overflow-x-auto p-1 [scrollbar-width:thin]">
        {apps.length === 0
          ? [1, 2].map((place) => <Skeleton key={place} className="h-14 w-62 shrink-0 rounded-lg" />)
          : apps.map((app) => <AppCard key={app.id} app={app} onClick={() => onPick(app)} />)}
        {apps.length > 0 && quarnAvailable ? (
          <button
            type="button"
            onClick={() => setAdding(true)}
            className="bm-focus flex h-14 shrink-0 items-center gap-2 rounded-lg border border-dashed px-4 text-muted-foreground transition-colors hover:border-input hover:text-foreground"
          >
            <Plus aria-hidden="true" className="size-4" />
            New app
          </button>
        ) : null}
      </div>
      {dialog}
    </Section>
  );
}

export function AppCard({
  app,
  title = `Ask about ${app.name || 'Untitled app'}`,
  onClick,
}: {
  app: AppRecord;
  title?: string;
  onClick: () => void;
}) {
  const { label, accent } = appTypeMeta(app.type, app.framework);
  const status = statusBadge(app.status);
  const name = app.name || 'Untitled app';
  return (
    <button
      type="button"
      title={title}
      onClick={onClick}
      className="bm-focus flex h-14 w-62 shrink-0 items-center gap-3 rounded-lg border bg-raised px-3 text-left transition-colors hover:border-input"
    >
      <span
        className="grid size-8 shrink-0 place-items-center rounded-md"
        style={{ background: accent.tint }}
      >
        <AppTypeIcon type={app.type} framework={app.framework} size={17} />
      </span>
      <span className="min-w-0 flex-1">
        <span className="block truncate font-medium">{name}</span>
        <span className="flex items-center gap-1.5 text-muted-foreground text-xs">
          <StatusDot status={DOT[status.tone]} size={6} />
          <span className="truncate">
            {status.label} · {label}
          </span>
        </span>
      </span>
    </button>
  );
}
