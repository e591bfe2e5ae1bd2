/*
 * Asks for a name and description and saves the workflow. Both fields write straight into the
 * shared draft with each keystroke, so there is nothing to copy over on saving, and Cancel only
 * closes the form: what was typed stays in the draft. For a workflow saved before, a second button
 * calls save with true to make a new one instead of updating it.
 */
import { Button, Card, Field, Form, Input, Textarea } from '@/src/components/kit';
import type { Analysis } from './use-analysis';

export function SaveForm({ analysis }: { analysis: Analysis }) {
  const { draft, change, savedId, busy, save, setNaming } = analysis;
  // A name of spaces alone counts as none. Trimming is for this test only; the draft keeps the
  // text as typed.
  const disabled = busy === 'saving' || !draft.name.trim();
  return (
    <Card className="p-3">
      <Form aria-label="Save workflow" className="space-y-3" onSubmit={save}>
        <Field label="Workflow name">
          {(control) => (
            <Input
              {...control}
              autoFocus
              placeholder="Monthly sales report"
              value={draft.name}
              onChange={(event) => change({ ...draft, name: event.target.value })}
            />
          )}
        </Field>
        <Field label="Description">
          {(control) => (
            <Textarea
              {...control}
              className="min-h-8"
              placeholder="What this workflow produces"
              value={draft.description}
              onChange={(event) => change({ ...draft, description: event.target.value })}
            />
          )}
        </Field>
        <div className="flex flex-wrap gap-2">
          <Button type="submit" size="sm" disabled={disabled} loading={busy === 'saving'}>
            {savedId ? 'Update workflow' : 'Save workflow'}
          </Button>
          {savedId ? (
            <Button size="sm" variant="outline" disabled={disabled} onClick={() => save(true)}>
              Save as new
            </Button>
          ) : null}
          <Button size="sm" variant="ghost" onClick={() => setNaming(false)}>
            Cancel
          </Button>
        </div>
      </Form>
    </Card>
  );
}
