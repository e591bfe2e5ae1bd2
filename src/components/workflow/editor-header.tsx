'use client';

import { ArrowLeft, History, Play, Plus, Zap } from 'lucide-react';
import Link from 'next/link';
import { useState } from 'react';
import { isWorkflowActive } from '@/common/records/workflow';
import { Button, Input, Spinner, StatusPill } from '@/src/components/kit';
import { buttonVariants } from '@/src/components/kit/button';
import type { CanvasSaveStatus } from './use-canvas-save';
import { VariableReferenceDialog } from './variable-menu';
import { workflowStatusBadge } from './workflow-badges.pure';

/** What lies beside the canvas. */
export type Pane = 'node' | 'triggers' | 'history' | null;

/** Names the workflow, says whether it is on and saved, and holds what can be done with it. */
export function EditorHeader({
  name,
  onRename,
  status,
  onActivate,
  saveStatus,
  pane,
  onPaneChange,
  onAdd,
  onRun,
}: {
  /**
   * The saved name. It fills the field whenever nobody is typing, and a typed name is compared
   * with it before it is reported.
   */
  name: string;
  onRename: (name: string) => void;
  status: string;
  /**
   * Gets the state that is wanted, not the present one. The header doesn't wait for the promise,
   * so whoever passes this in has to deal with a failure.
   */
  onActivate: (on: boolean) => Promise<void>;
  saveStatus: CanvasSaveStatus;
  pane: Pane;
  onPaneChange: (pane: Pane) => void;
  onAdd: () => void;
  onRun: () => void;
}) {
  /** Null while nobody types in it. */
  const [typed, setTyped] = useState<string | null>(null);
  // Runs when the field loses focus. Enter only blurs the field, so both ways of finishing come
  // through here once. The text is trimmed first, and a blank or unchanged name is not reported:
  // with the name "Daily", typing " Daily " calls nothing.
  const rename = () => {
    const wanted = typed?.trim();
    if (wanted && wanted !== name) onRename(wanted);
    // Back to null in each case, so the field follows the `name` prop again. A field that was
    // emptied therefore shows the old name, not a blank.
    setTyped(null);
  };

  const active = isWorkflowActive({ status });

  // Props for a button that opens a pane and shows by its look and `aria-pressed` whether that
  // pane is open.
  const shows = (which: Exclude<Pane, null>) => ({
    size: 'sm' as const,
    variant: pane === which ? ('secondary' as const) : ('ghost' as const),
    'aria-pressed': pane === which,
    // Pressing the button of the open pane closes it. Pressing another one replaces what is open,
    // since a single value holds the pane: from 'triggers', Executions leads straight to
    // 'history'.
    onClick: () => onPaneChange(pane === which ? null : which),
  });
  return (
    <header className="flex min-h-12 shrink-0 flex-wrap items-center gap-x-2 gap-y-1.5 border-b px-3 py-2">
      {/* That it was saved comes and goes, and moves nothing: the name makes room. */}
      <div className="flex min-w-0 flex-1 basis-72 items-center gap-2">
        <Link
          href="/quarn/workflow"
          aria-label="All workflows"
          title="All workflows"
          className={buttonVariants({ variant: 'ghost', size: 'icon-sm' })}
        >
          <ArrowLeft />
        </Link>
        <h1 className="sr-only">{name || 'Workflow'}</h1>
        <Input
          aria-label="Name of the workflow"
          value={typed ?? name}
          onChange={(event) => setTyped(event.target.value)}
          onBlur={rename}
          onKeyDown={(event) => event.key === 'Enter' && event.currentTarget.blur()}
          className="field-sizing-content h-7 w-auto min-w-24 max-w-80 shrink border-transparent bg-transparent px-1.5 font-semibold"
        />
        <StatusPill {...workflowStatusBadge(status)} />
        <SaveState status={saveStatus} />
      </div>
      <div className="ml-auto flex flex-wrap items-center justify-end gap-1.5">
        <VariableReferenceDialog />
        <Button {...shows('triggers')}>
          <Zap /> Triggers
        </Button>
        <Button {...shows('history')}>
          <History /> Executions
        </Button>
        <Button variant="outline" size="sm" onClick={() => void onActivate(!active)}>
          {active ? 'Deactivate' : 'Activate'}
        </Button>
        <Button variant="outline" size="sm" onClick={onAdd}>
          <Plus /> Add node
        </Button>
        <Button size="sm" onClick={onRun}>
          <Play /> Run
        </Button>
      </div>
    </header>
  );
}

/**
 * The span stays in place even when it has nothing to say, because a live region announces changes
 * to its content. A failure comes as an object whose `failed` text becomes the tooltip.
 */
function SaveState({ status }: { status: CanvasSaveStatus }) {
  return (
    <span role="status" className="whitespace-nowrap text-faint text-xs">
      {status === 'saving' ? <Spinner label="Saving..." className="text-xs [&_svg]:size-3" /> : null}
      {status === 'saved' ? 'Saved' : null}
      {typeof status === 'object' ? (
        <span title={status.failed} className="text-danger">
          Save failed
        </span>
      ) : null}
    </span>
  );
}
