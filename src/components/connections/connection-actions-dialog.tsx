'use client';

import { Play } from 'lucide-react';
import { useId, useState } from 'react';
import { toast } from 'sonner';
import { isRecord, textOf } from '@/common/daemon/json.pure';
import type { ComposioTool, ToolkitParameter } from '@/common/records/connection';
import { messageOf } from '@/common/text/error-message.pure';
import { searchText } from '@/common/text/search-text.pure';
import {
  executeComposioTool,
  getAllComposioToolsForToolkit,
  getRawToolsByToolSlug,
} from '@/src/actions/composio';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import {
  Button,
  Chip,
  ErrorNote,
  Field,
  FoldMark,
  Form,
  Input,
  Modal,
  Mono,
  SearchField,
  Select,
  Spinner,
  Textarea,
  useBusy,
} from '@/src/components/kit';
import { argumentsOf, formatComposioActionName, parameterLine } from './composio-action.pure';
import { ToolkitIcon } from './connection-mark';

/** What agents can do in an app, each to be tried once. */
export function ConnectionActionsDialog({
  open,
  onOpenChange,
  toolkitSlug,
  displayName,
  projectId,
}: {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  toolkitSlug: string;
  displayName: string;
  projectId: string;
}) {
  const [search, setSearch] = useState('');
  // Lower case serves the key and the request, so "GMAIL" and "gmail" share one list. The icon and
  // the titles get the slug as it was given.
  const toolkit = toolkitSlug.toLowerCase();
  // The key holds both toolkit and project, so a change of either asks for another list. It is
  // null while the dialog is closed or has no slug.
  const { data: tools, error } = useCloudRead(
    open && toolkit ? `composio/tools ${toolkit} ${projectId}` : null,
    () => getAllComposioToolsForToolkit(toolkit, projectId),
    { about: null },
  );
  // This has to stay below the hooks, as React needs the same ones in each render. A closed dialog
  // that stays mounted also keeps its search text.
  if (!open) return null;

  const sought = searchText(search);
  // The slug, the title as the card shows it, and the description are searched, with both sides
  // put through searchText so that they compare alike. GMAIL_SEND_EMAIL can thus be found by its
  // slug or as "Send Email". Before the list has arrived this is undefined, which the view keeps
  // apart from an empty list.
  const shown = tools?.filter(({ slug, description = '' }) =>
    [slug, formatComposioActionName(slug, toolkitSlug), description].some((text) =>
      searchText(text).includes(sought),
    ),
  );
  // An error is shown just where there is no list; a list already read stays in view if a later
  // read fails. An empty result is worded by whether something was typed in the search.
  return (
    <Modal
      width="wide"
      className="max-w-[44rem]"
      title={
        <span className="flex items-center gap-2">
          <ToolkitIcon toolkit={{ slug: toolkitSlug }} className="size-5 border-0 bg-transparent p-0" />
          {displayName} Actions
        </span>
      }
      description="Available actions for this connection. Click on any action to test it."
      onClose={() => onOpenChange(false)}
    >
      <SearchField
        label="Search actions"
        placeholder="Search actions..."
        value={search}
        onChange={setSearch}
      />
      <div className="mt-3 min-h-40">
        {!shown && error ? (
          <p role="alert" className="text-danger text-sm">
            Failed to load available actions. Please try again.
          </p>
        ) : !shown ? (
          <Spinner label="Reading what can be done…" />
        ) : shown.length === 0 ? (
          <p role="status" className="text-muted-foreground text-sm">
            {search ? 'No actions found matching your search' : 'No actions available'}
          </p>
        ) : (
          <ul className="divide-y rounded-lg border">
            {shown.map((action) => (
              <ActionCard
                key={action.slug}
                action={action}
                toolkitSlug={toolkitSlug}
                displayName={displayName}
                projectId={projectId}
              />
            ))}
          </ul>
        )}
      </div>
    </Modal>
  );
}

/**
 * The card hands these on unchanged to the dialog that tries the action.
 */
interface ActionProps {
  action: ComposioTool;
  toolkitSlug: string;
  displayName: string;
  projectId: string;
}

/**
 * One action in the list, with two independent switches: unfolding the parameters, and the dialog
 * for a try. That dialog is mounted while `trying` is set, so each opening starts with an empty
 * form and no earlier result.
 */
function ActionCard(props: ActionProps) {
  const { slug, description, parameters } = props.action;
  // The app's name is dropped only where whole pieces of the slug spell it. With the toolkit
  // "googledrive", DRIVE_LIST joins to DRIVELIST, which doesn't match, so the title stays "Drive
  // List".
  const title = formatComposioActionName(slug, props.toolkitSlug);
  const properties = Object.entries(parameters.properties);
  // Many cards stand on one page, so each needs an id of its own for its button to point at the
  // right list.
  const listId = useId();
  const [expanded, setExpanded] = useState(false);
  const [trying, setTrying] = useState(false);
  return (
    <li className="px-3.5 py-3">
      <div className="flex items-start gap-3">
        <div className="min-w-0 flex-1">
          <h3 className="font-medium text-sm">{title}</h3>
          <p className="line-clamp-2 text-muted-foreground text-sm">{description || slug}</p>
        </div>
        <Button size="xs" variant="outline" aria-label={`Run ${title}`} onClick={() => setTrying(true)}>
          <Play aria-hidden="true" />
          Run
        </Button>
      </div>
      {properties.length > 0 ? (
        <button
          type="button"
          aria-expanded={expanded}
          aria-controls={listId}
          onClick={() => setExpanded(!expanded)}
          className="bm-focus mt-1 flex items-center gap-1 rounded-sm text-faint text-xs hover:text-foreground"
        >
          <FoldMark open={expanded} className="size-3.5" />
          {parameterLine(properties.map(([key]) => key))}
        </button>
      ) : null}
      {expanded ? (
        <div id={listId} className="mt-2 rounded-md bg-muted px-3 py-2">
          <h4 className="font-medium text-xs">Parameters</h4>
          <ul className="mt-1.5 space-y-2">
            {properties.map(([key, parameter]) => (
              <ParameterRow
                key={key}
                name={key}
                parameter={parameter}
                required={parameters.required.includes(key)}
              />
            ))}
          </ul>
        </div>
      ) : null}
      {trying ? <TryActionDialog {...props} title={title} onClose={() => setTrying(false)} /> : null}
    </li>
  );
}

function ParameterRow({
  name,
  parameter,
  required,
}: {
  name: string;
  parameter: ToolkitParameter;
  required: boolean;
}) {
  // `enum` and `default` are reserved words and need other names here. The default is compared
  // with undefined because 0, false and null are defaults worth showing. As JSON, the text "10"
  // keeps its quotes and differs from the number 10.
  const { type, description, enum: values, default: initial } = parameter;
  return (
    <li className="text-sm">
      <p className="flex flex-wrap items-center gap-1.5">
        <Mono>{name}</Mono>
        <Chip tone={required ? 'attention' : undefined}>{required ? 'required' : 'optional'}</Chip>
        {type ? <Chip>{type}</Chip> : null}
      </p>
      {description ? <p className="text-muted-foreground text-xs">{description}</p> : null}
      {values?.length ? <p className="text-muted-foreground text-xs">Values: {values.join(', ')}</p> : null}
      {initial !== undefined ? (
        <p className="text-muted-foreground text-xs">Default: {JSON.stringify(initial)}</p>
      ) : null}
    </li>
  );
}

/**
 * How a try ended. A thrown failure and an answer that says no take the same shape, so the view
 * and the toasts need to tell just two cases apart.
 */
type Result = { success: true; data: unknown } | { success: false; error: string };

/** Some services answer that they refused, and not with a failure. */
const refusalIn = (data: unknown): string | null =>
  isRecord(data) && data.successful === false ? (textOf(data.error) ?? 'The app refused this.') : null;

/**
 * Runs one action with what was typed. The form holds plain text throughout; argumentsOf gives it
 * the types the parameters ask for when it is sent.
 */
function TryActionDialog({
  action: { slug, parameters },
  title,
  displayName,
  projectId,
  onClose,
}: ActionProps & { title: string; onClose: () => void }) {
  // Texts by parameter name. An untouched field has no entry and counts as empty: argumentsOf
  // leaves it out if it is optional, while a required number falls back to its default, or is left
  // out where it has none.
  const [form, setForm] = useState<Record<string, string>>({});
  // Null before the first run and again during each further one.
  const [result, setResult] = useState<Result | null>(null);
  // Read on opening so that the first run needn't wait for it. Its error isn't taken up here,
  // since a run without the record reads it again and reports its own failure.
  const { data: record } = useCloudRead(`composio/tool ${slug}`, () => getRawToolsByToolSlug(slug), {
    about: null,
  });

  const [running, run] = useBusy(async () => {
    // An earlier answer mustn't stand under the form as if it belonged to the run now going on.
    setResult(null);
    const execute = async () => {
      // Pressed before it is there, it is waited for.
      const { toolkit, availableVersions } = record ?? (await getRawToolsByToolSlug(slug));
      // The version sent is the first one the record lists, or an empty text where it lists none.
      return executeComposioTool({
        projectId,
        toolSlug: slug,
        payload: argumentsOf(parameters, form),
        toolkitSlug: toolkit,
        toolkitVersion: availableVersions[0] ?? '',
      });
    };
    // Reading the record, building the arguments and running the action all happen inside
    // `execute`, so a failure in one of them reaches the second handler and becomes a Result. The
    // lines after this run in either case.
    const outcome = await execute().then(
      (data): Result => {
        // Only `successful` being exactly false counts as a refusal; an answer without that field
        // is a success. { successful: false, error: 'Quota used up' } ends as a failure with that
        // text, and without a readable text the fixed sentence stands in.
        const error = refusalIn(data);
        return error === null ? { success: true, data } : { success: false, error };
      },
      (error): Result => ({ success: false, error: messageOf(error) || 'Unknown error' }),
    );
    setResult(outcome);
    if (outcome.success)
      toast.success('Action executed successfully', { description: `${title} completed successfully.` });
    else toast.error('Action execution failed', { description: outcome.error });
  });
  const fields = Object.entries(parameters.properties);
  // The Run button sits in the footer, outside the form, and submits it through its `form`
  // attribute. That value and the form's id must stay the same text. The dialog counts as filled
  // as soon as one field holds text.
  return (
    <Modal
      title={title}
      description={`This happens for real, in your ${displayName} account.`}
      busy={running}
      filled={Object.values(form).some(Boolean)}
      onClose={onClose}
      footer={
        <>
          <Button size="sm" variant="ghost" disabled={running} onClick={onClose}>
            Close
          </Button>
          <Button
            size="sm"
            type="submit"
            form={`try-${slug}`}
            loading={running}
            icon={<Play aria-hidden="true" />}
          >
            Run
          </Button>
        </>
      }
    >
      <Form id={`try-${slug}`} className="space-y-3" onSubmit={run}>
        {fields.length === 0 ? <p className="text-muted-foreground text-sm">It needs nothing else.</p> : null}
        {fields.map(([key, parameter]) => (
          <ParameterField
            key={key}
            name={key}
            parameter={parameter}
            required={parameters.required.includes(key)}
            value={form[key] ?? ''}
            onChange={(value) => setForm({ ...form, [key]: value })}
          />
        ))}
      </Form>
      {result?.success ? (
        <pre className="mt-4 max-h-60 overflow-auto whitespace-pre-wrap break-words rounded-md bg-muted px-3 py-2 font-mono text-xs">
          {JSON.stringify(result.data, null, 2)}
        </pre>
      ) : result ? (
        <ErrorNote className="mt-4" reason={result.error} />
      ) : null}
    </Modal>
  );
}

/**
 * One input for one parameter. Whatever the type, it takes and gives back text, so a half-typed
 * number or half-written JSON can stay in the field as it is.
 */
function ParameterField({
  name,
  parameter: { type, description, enum: values, default: initial },
  required,
  value,
  onChange,
}: {
  name: string;
  parameter: ToolkitParameter;
  required: boolean;
  value: string;
  onChange: (value: string) => void;
}) {
  // A boolean gets its two choices even if it also lists values. Listed values become text for the
  // select: 1 and 2 are offered as "1" and "2", and argumentOf makes numbers of them again where
  // the type is a number.
  const choices = type === 'boolean' ? ['true', 'false'] : values?.map(String);
  // The default is a hint and isn't put into the form, so an optional field left alone is not
  // sent. JSON keeps the kinds apart: a text default appears in quotes, a number without.
  const placeholder = initial === undefined ? undefined : String(JSON.stringify(initial));
  // Choices come first, whatever the type. Objects and arrays are written as JSON in a larger
  // field, and go out as typed if they can't be parsed. For numbers `inputMode` just suggests a
  // keyboard; it doesn't restrict what is typed.
  return (
    <Field label={<Mono>{name}</Mono>} required={required} hint={description}>
      {(control) =>
        choices ? (
          <Select
            {...control}
            value={value}
            onChange={onChange}
            placeholder={placeholder}
            options={choices.map((choice) => ({ value: choice, label: choice }))}
          />
        ) : type === 'object' || type === 'array' ? (
          <Textarea
            {...control}
            className="font-mono"
            placeholder={placeholder ?? (type === 'array' ? '[…]' : '{…}')}
            value={value}
            onChange={(event) => onChange(event.target.value)}
          />
        ) : (
          <Input
            {...control}
            inputMode={type === 'number' || type === 'integer' ? 'decimal' : undefined}
            placeholder={placeholder}
            value={value}
            onChange={(event) => onChange(event.target.value)}
          />
        )
      }
    </Field>
  );
}
