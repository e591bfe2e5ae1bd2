'use client';

import { Cloud, Monitor, Play } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import { parseExactly } from '@/common/daemon/json.pure';
import type { Workflow } from '@/common/records/workflow';
import { isUnheardSince, sendOnce } from '@/src/actions/sent-once';
import { Button, ErrorNote, Field, Form, Modal, Textarea, useBusy, useIsHere } from '@/src/components/kit';
import { allSaved, RUNS_WITHOUT_CHANGES } from './unsaved-work';
import { getWorkflowExecutions, triggerWorkflowExecution } from './workflow-daemon-client';

interface RunDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  workflow: Pick<Workflow, 'id' | 'name' | 'workflow_type'>;
  /** The page shows how the run goes: it closes as soon as the run has started, else when it is over. */
  watched?: boolean;
  /** Also called for a run that failed on its way. */
  onExecuted: (run: { id: string | null }) => void;
}

/** The run that was begun by hand and whose answer got lost. */
async function findRun(workflowId: string, since: number) {
  const { data } = await getWorkflowExecutions(workflowId);
  return data?.find(
    ({ id, mode, trigger_type, started_at }) =>
      (trigger_type ?? mode) === 'manual' && isUnheardSince(since, { id, created_at: started_at }),
  );
}

/** Runs a workflow by hand. */
export function RunDialog({ open, ...rest }: RunDialogProps) {
  return open ? <Dialog {...rest} /> : null;
}

function Dialog({ onOpenChange, workflow, watched = false, onExecuted }: Omit<RunDialogProps, 'open'>) {
  const [text, setText] = useState('{}');
  const [error, setError] = useState<string | null>(null);
  /** Whoever opens it another time wants another run. */
  const [occasion] = useState(() => crypto.randomUUID());
  const isHere = useIsHere();
  const unsupported = workflow.workflow_type === 'computer_use';

  const [running, run] = useBusy(async () => {
    if (unsupported) return;
    setError(null);
    const inputData = parseExactly(text);
    if (inputData === undefined) return setError('Invalid JSON input');
    const fail = (why: string) => {
      // Closed meanwhile: by now another dialog may stand in its place.
      if (isHere()) setError(why);
      else toast.error(`${workflow.name}: ${why}`);
    };
    // The last changes of an editor that was just left may still be on their way.
    if (!(await allSaved(workflow.id))) return fail(RUNS_WITHOUT_CHANGES);
    const start = async () => {
      const request = { workflowId: workflow.id, inputData, wait: !watched };
      const reply = await triggerWorkflowExecution(request);
      // A run has an id, also one that failed: its page says where.
      const id = reply.data?.id;
      return { reply, status: reply.status, data: id ? { id } : null };
    };
    const sent = await sendOnce<{ id: string }, Awaited<ReturnType<typeof start>>>(
      `${occasion} ${text}`,
      start,
      (since) => findRun(workflow.id, since),
    );
    if (!sent.data) {
      const { data: answer, error: refusal } = sent.refusal.reply;
      const failure = refusal?.message ?? answer?.message ?? 'Failed to start workflow execution.';
      if (!answer || answer.error) return fail(failure);
    }
    if (!isHere()) return;
    onOpenChange(false);
    onExecuted(sent.data ?? { id: null });
  });

  const Icon = unsupported ? Monitor : Cloud;
  return (
    <Modal
      title="Run Workflow"
      description={`Execute "${workflow.name}" manually with optional input data.`}
      onClose={() => onOpenChange(false)}
      action={
        <Button
          size="sm"
          type="submit"
          form="run-workflow"
          disabled={unsupported}
          title={unsupported ? 'Not supported in Brimlet Code yet' : undefined}
          loading={running}
          icon={<Play />}
        >
          Run
        </Button>
      }
    >
      <p className="mb-4 flex items-center gap-2 text-muted-foreground text-sm">
        <Icon aria-hidden="true" className="size-4 shrink-0" />
        {unsupported
          ? "Computer-use workflows can't be run from Brimlet Code yet"
          : watched
            ? 'Executes in the cloud'
            : 'Executes in the cloud (sync)'}
      </p>
      <Form id="run-workflow" onSubmit={run}>
        <Field label="Input Data (JSON)">
          {(control) => (
            <Textarea
              {...control}
              rows={6}
              placeholder='{"key": "value"}'
              value={text}
              disabled={unsupported}
              spellCheck={false}
              className="field-sizing-fixed font-mono text-xs"
              onChange={(event) => {
                setText(event.target.value);
                setError(null);
              }}
            />
          )}
        </Field>
      </Form>
      {error ? <ErrorNote className="mt-3" reason={error} /> : null}
    </Modal>
  );
}
