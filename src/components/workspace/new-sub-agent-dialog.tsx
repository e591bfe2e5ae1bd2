'use client';

import { useId, useState } from 'react';
import { toast } from 'sonner';
import type { WorkspaceSubAgent } from '@/common/records/workspace-agent';
import { messageOf } from '@/common/text/error-message.pure';
import { useDefaultModel } from '@/src/components/agents/use-default-model';
import { useEntered } from '@/src/components/common/use-entered';
import { Button, ErrorNote, Form, Modal, useTry } from '@/src/components/kit';
import { ImageButton, SubAgentFields } from './sub-agent-fields';
import { createSubAgent, type SubAgentDraft } from './sub-agents';

/**
 * Lacks the model, which depends on the usual default and is filled in below.
 */
const BLANK = { name: '', domain: 'general', description: '', systemPrompt: '' };

/**
 * One constant object stands for "nothing entered", both as the starting value and for each reset,
 * so its identity stays the same between renders.
 */
const NOTHING: Partial<SubAgentDraft> = {};

/** Keeps what was entered when it is closed without an answer. */
export function NewSubAgentDialog({
  projectId,
  onCreated,
  onClose,
}: {
  projectId: string;
  /**
   * Gets the created agent and is awaited before the entries are cleared.
   */
  onCreated: (agent: WorkspaceSubAgent) => Promise<void>;
  onClose: () => void;
}) {
  const formId = useId();
  const usual = useDefaultModel();
  // Holds only the fields that were changed, not the whole draft. A default model that loads later
  // can thus still show through.
  const [typed, setTyped] = useEntered(`new agent ${projectId}`, NOTHING);
  // Plain state, so the chosen file is lost when the dialog unmounts.
  const [image, setImage] = useState<File | null>(null);
  // Later parts win. With { name: 'Scout' } typed and 'm' as the usual model, the draft has the
  // name 'Scout', the domain 'general' and the model 'm'; choosing another model replaces 'm'.
  const draft: SubAgentDraft = { ...BLANK, model: usual ?? '', ...typed };

  const [busy, create, error] = useTry('New agent', async () => {
    if (!draft.name.trim() || busy) return;
    try {
      // A failed image upload doesn't reject but is told beside the agent, which exists by then.
      // It gets a toast of its own, and the rest goes on as after a success.
      const { agent, imageFailed } = await createSubAgent(projectId, draft, image);
      if (imageFailed) toast.error('The image couldn’t be uploaded. Add it again in the agent’s settings.');
      await onCreated(agent);
      // Reached only when nothing above rejected, so a failed attempt leaves the entries in place.
      setTyped(NOTHING);
    } catch (failure) {
      console.error('Failed to create sub-agent:', failure);
      // The returned text becomes the error of useTry, shown under the fields.
      return `The agent couldn’t be created. Try again. ${messageOf(failure)}`;
    }
  });

  // The button stands outside the form and submits it through the shared id. The image decides
  // about lasting because, unlike the typed fields, it isn't kept through useEntered.
  return (
    <Modal
      title="New agent"
      description="A specialist with instructions, skills and a folder of its own in this project."
      busy={busy}
      keeps
      lasts={image === null}
      onClose={onClose}
      onCancel={() => setTyped(NOTHING)}
      action={
        <Button type="submit" form={formId} size="sm" disabled={!draft.name.trim()} loading={busy}>
          Create agent
        </Button>
      }
    >
      <Form id={formId} onSubmit={create} className="space-y-4">
        <SubAgentFields
          value={draft}
          onChange={(changes) => setTyped((current) => ({ ...current, ...changes }))}
        />
        <div className="flex items-center gap-3">
          <ImageButton label={image ? 'Change image' : 'Choose image'} onChoose={setImage} />
          <span className="min-w-0 truncate text-faint text-xs">
            {image?.name ?? 'Optional. Without one, the agent shows the sign of its domain.'}
          </span>
        </div>
        {error ? <ErrorNote reason={error} /> : null}
      </Form>
    </Modal>
  );
}
