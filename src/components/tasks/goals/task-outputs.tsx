'use client';

import { ChevronRight } from 'lucide-react';
import { useState } from 'react';
import type { ConversationArtifact } from '@/common/steps/conversation-records';
import { Button, cn, Skeleton } from '@/src/components/kit';
import type { ArtifactOpeners } from '@/src/components/tasks/artifacts/artifact-open';
import { SubtaskArtifacts } from '@/src/components/tasks/artifacts/subtask-artifacts';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';

const LIVE = ['running', 'in_progress', 'working'];
const LIVE_MS = 5_000;

/** What the runs of a task recorded, folded under its row. */
export function TaskOutputs({
  task,
  onViewConversation,
  ...openers
}: ArtifactOpeners & {
  task: { id: string; status: string };
  onViewConversation?: () => void;
  cwd?: string | null;
}) {
  const [open, setOpen] = useState(false);
  return (
    <div>
      <div className="flex items-center gap-1">
        <Button variant="ghost" size="xs" aria-expanded={open} onClick={() => setOpen(!open)}>
          <ChevronRight aria-hidden="true" className={cn('transition-transform', open && 'rotate-90')} />
          Outputs
        </Button>
        {onViewConversation ? (
          <Button variant="ghost" size="xs" onClick={onViewConversation}>
            View in conversation
          </Button>
        ) : null}
      </div>
      {open ? <Outputs task={task} {...openers} /> : null}
    </div>
  );
}

function Outputs({
  task: { id, status },
  ...openers
}: ArtifactOpeners & { task: { id: string; status: string }; cwd?: string | null }) {
  const { data, error, loading } = useQuarnFetch<ConversationArtifact[]>(
    `/project-tasks/${encodeURIComponent(id)}/artifacts`,
    { query: { scope: 'all' }, refreshMs: LIVE.includes(status) ? LIVE_MS : undefined },
  );
  const note = 'px-2 py-1.5 text-muted-foreground text-xs';
  if (data?.length) {
    return (
      <div className="pt-1.5 pl-2">
        <SubtaskArtifacts variant="cards" artifacts={data} {...openers} />
      </div>
    );
  }
  if (loading) {
    return (
      <div className="px-2 py-1.5">
        <span className="sr-only">Loading outputs…</span>
        <Skeleton className="h-8 w-44" />
      </div>
    );
  }
  if (error && !data) return <p className={note}>Couldn’t load outputs. Close and reopen to retry.</p>;
  return <p className={note}>No recorded outputs yet.</p>;
}
