'use client';

import { X } from 'lucide-react';
import { to } from '@/common/daemon/routes';
import { useEntered } from '@/src/components/common/use-entered';
import { Button, ErrorNote, Form, IconButton, Input, Textarea, useTry } from '@/src/components/kit';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';

/**
 * Takes down a new decision and posts it to the daemon. What is typed is held under a key that
 * contains the project's path, so each project has its own draft. Once the daemon accepts it, the
 * draft is emptied before the parent is told; cancelling empties it as well, while a refusal
 * leaves it in place.
 */
const MAX_TITLE = 140;
const TEXTS = {
  context: 'Context — what made this necessary',
  decision: 'Decision — what was chosen',
  consequences: 'Consequences (optional) — tradeoffs, follow-ups',
};
/**
 * The fields are drawn from these keys, so a key added to TEXTS needs its counterpart in EMPTY, or
 * its textarea has no value to start from.
 */
type TextField = keyof typeof TEXTS;
const EMPTY = { title: '', context: '', decision: '', consequences: '' };

/** Records a decision. What was recorded is never edited: a newer decision replaces it. */
export function DecisionForm({
  projectId,
  onRecorded,
  onClose,
}: {
  projectId: string;
  onRecorded: () => void;
  onClose: () => void;
}) {
  const call = useQuarnAction();
  const path = to('/projects/:projectId/architecture-decisions', { projectId });
  const [entry, setEntry] = useEntered(`new decision ${path}`, EMPTY);
  const { title, ...texts } = entry;
  // Consequences are left out because they are optional. Blanks don't count: a title with a
  // context of two spaces is still incomplete.
  const complete = [title, texts.context, texts.decision].every((text) => text.trim());

  const [sending, record, error] = useTry('New decision', async () => {
    // Checked here as well as on the button, so a submit that comes while another is under way
    // sends nothing.
    if (!complete || sending) return;
    // Spreading an empty string adds no key, so blank consequences are absent from the body
    // instead of being sent as empty text.
    const consequences = texts.consequences.trim();
    const reply = await call({
      path,
      method: 'POST',
      body: {
        title: title.trim(),
        context: texts.context.trim(),
        decision: texts.decision.trim(),
        ...(consequences && { consequences }),
      },
    });
    // Leaving here skips the reset below, so the entry can be sent again without being retyped.
    if (!reply.ok) return reply.error.message || "Couldn't record this decision.";
    setEntry(EMPTY);
    onRecorded();
  });
  const cancel = () => {
    setEntry(EMPTY);
    onClose();
  };
  return (
    <Form
      aria-label="Record a decision"
      onSubmit={record}
      className="space-y-2 rounded-lg border bg-raised p-4"
    >
      <div className="flex items-center justify-between">
        <h2 className="font-medium text-base">Record a decision</h2>
        <IconButton size="xs" label="Cancel" onClick={cancel}>
          <X aria-hidden="true" />
        </IconButton>
      </div>
      <Input
        autoFocus
        disabled={sending}
        maxLength={MAX_TITLE}
        aria-label="Title"
        placeholder="What was decided (title)"
        value={title}
        onChange={({ target }) => setEntry({ ...entry, title: target.value })}
      />
      {(Object.keys(TEXTS) as TextField[]).map((field) => (
        <Textarea
          key={field}
          rows={2}
          disabled={sending}
          aria-label={TEXTS[field]}
          placeholder={TEXTS[field]}
          className="max-h-60"
          value={texts[field]}
          onChange={({ target }) => setEntry({ ...entry, [field]: target.value })}
        />
      ))}
      {error ? <ErrorNote compact reason={error} /> : null}
      <div className="flex justify-end pt-1">
        <Button size="sm" type="submit" disabled={!complete} loading={sending}>
          Record
        </Button>
      </div>
    </Form>
  );
}
