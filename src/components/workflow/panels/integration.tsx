'use client';

import { useId, useState } from 'react';
import type { ComposioTool } from '@/common/records/connection';
import { titleCase } from '@/common/text/title-case.pure';
import { getAllComposioToolsForToolkit } from '@/src/actions/composio';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { useAccountsIn } from '@/src/components/connections/use-accounts-in';
import { Button, Field, FoldMark, Input } from '@/src/components/kit';
import type { NodePanelProps } from '@/src/components/workflow/canvas-records';
import { PanelFields, type TextField } from './panel-form';
import { shownText, withValue } from './panel-values.pure';

/** What isn't an argument of the action. */
const OWN = ['action', 'connected_account_id', 'toolkit', 'provider'];

/** One action of a connected app. */
export function IntegrationNodePanel(props: NodePanelProps) {
  // The name of the app is taken from the node type, and both reads below depend on it. Until they
  // have answered, the fields can still be typed in, only without suggestions.
  const { node, parameters, projectId } = props;
  // "composio_gmail" becomes "gmail", whatever the case of the prefix. A type without the prefix
  // is used as it is.
  const toolkit = node.type.replace(/^composio_/i, '');
  // The key names both the project and the app, the two things that the read depends on, so that
  // results for one pair aren't taken for another.
  const { data: tools } = useCloudRead(
    `composio/tools ${projectId} ${toolkit}`,
    () => getAllComposioToolsForToolkit(toolkit, projectId),
    { about: null },
  );
  const { accounts, problem } = useAccountsIn(projectId, toolkit);
  // Undefined while the tools load and also when the typed action matches no slug exactly. The
  // hint is then missing, and the arguments come from what the node has stored.
  const action = tools?.find(({ slug }) => slug === parameters.action);
  return (
    <div className="flex flex-col gap-4">
      <Suggested
        {...props}
        name="action"
        label="Action"
        placeholder="e.g. GMAIL_SEND_EMAIL"
        hint={action?.description}
        options={tools?.map(({ slug, description }) => [slug, description ?? '']) ?? []}
      />
      <Suggested
        {...props}
        name="connected_account_id"
        label="Connected Account"
        placeholder="Account ID"
        hint={problem ?? undefined}
        options={accounts.map(({ id, status }) => [id, status.toLowerCase()])}
      />
      <Arguments {...props} action={action} />
      <RawParameters {...props} />
    </div>
  );
}

/** A text that is free to be anything, with what is known to fit. */
function Suggested({
  name,
  label,
  placeholder,
  hint,
  options,
  parameters,
  onParametersChange,
}: NodePanelProps & {
  /**
   * The key in `parameters` that this field reads and writes.
   */
  name: string;
  label: string;
  placeholder: string;
  hint?: string;
  /**
   * Suggestions only: the value is what gets filled in, the note is text shown with it. Values
   * must differ from each other, as they are also the React keys.
   */
  options: readonly (readonly [value: string, note: string])[];
}) {
  // Ties the input to its own datalist. The panel draws this component twice, so a fixed id would
  // occur twice on the page.
  const list = useId();
  return (
    <Field label={label} hint={hint}>
      {(control) => (
        <>
          <Input
            {...control}
            list={list}
            placeholder={placeholder}
            spellCheck={false}
            className="font-mono text-xs"
            value={shownText(parameters[name])}
            onChange={({ target }) => onParametersChange(withValue(parameters, name, target.value))}
          />
          <datalist id={list}>
            {options.map(([value, note]) => (
              <option key={value} value={value}>
                {note}
              </option>
            ))}
          </datalist>
        </>
      )}
    </Field>
  );
}

/** Those that its action takes, in that order whatever is filled in first, and what else the node has. */
function Arguments({ action, ...props }: NodePanelProps & { action: ComposioTool | undefined }) {
  // The defaults cover an unknown action as well as an action that describes no parameters.
  const { properties = {}, required = [] } = action?.parameters ?? {};
  // A Set keeps the order of first insertion and drops repeats. With properties `to` and
  // `subject`, and a node that has `action`, `subject` and `cc`, the fields are `to`, `subject`,
  // `cc`. Starting from the node's own keys would move fields about as they are filled in.
  const keys = new Set([...Object.keys(properties), ...Object.keys(props.parameters)]);
  const fields = [...keys]
    .filter((key) => !OWN.includes(key))
    .map((key): TextField => {
      // Used for the label, the placeholder and the test that drops a description which merely
      // says the label again, in whatever case.
      const label = titleCase(key);
      // Keys that only the node has aren't in `properties`; the empty object gives them a field
      // without a hint.
      const { description } = properties[key] ?? {};
      return {
        kind: 'text',
        key,
        label: required.includes(key) ? `${label} *` : label,
        hint: description?.toLowerCase() === label.toLowerCase() ? undefined : description,
        placeholder: `Enter ${label.toLowerCase()}`,
        variables: true,
        // A field of one line would take the paragraphs out of a letter.
        grows: true,
      };
    });
  // Leaves out the heading too when there is nothing to list below it.
  if (fields.length === 0) return null;
  return (
    <section aria-label="Arguments" className="flex flex-col gap-3">
      <h3 className="font-semibold text-sm">Arguments</h3>
      <PanelFields {...props} fields={fields} />
    </section>
  );
}

/**
 * Shows the parameters just as the node holds them, with the keys that the arguments above leave
 * out.
 */
function RawParameters({ parameters }: NodePanelProps) {
  // Starts folded, and the JSON is only built while it is open.
  const [open, setOpen] = useState(false);
  return (
    <section>
      <Button variant="ghost" size="xs" className="-ml-2" aria-expanded={open} onClick={() => setOpen(!open)}>
        <FoldMark open={open} />
        Raw Parameters
      </Button>
      {open ? (
        <pre className="mt-1 max-h-50 overflow-auto rounded-md bg-muted p-2.5 font-mono text-xs">
          {JSON.stringify(parameters, null, 2)}
        </pre>
      ) : null}
    </section>
  );
}
