/*
 * Draws the form for one API operation and turns what is filled in into a request or a curl
 * command. The owner holds the filled form: each edit goes up through onFill and comes back as
 * props. Every render gathers the values into one input, from which callFor makes the request to
 * send and curlFor the text to copy. Values are kept by field name alone, so another operation
 * with a field of that name finds it filled in, while JSON bodies are kept by operation id.
 */
import { FileUp } from 'lucide-react';
import { useId, useState } from 'react';
import type { ApiCatalogService, ApiEnvironment, ApiField, ApiOperation } from '@/common/apps/api-calls';
import { callFor, curlFor, type OperationInput } from '@/src/components/apps/api-request.pure';
import { Button, CopyButton, cn, Input, Mono, Select, Switch, Textarea } from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { Authorization } from './authorization';
import { FormSection } from './form-section';
import { CallTitle, SendCallButton, type Sender } from './saved-call';

/**
 * The first entry is compared with a field's location, and the order here is the order on the
 * page. Body fields are drawn separately, after these.
 */
const SECTIONS = [
  ['path', 'Path', 'What the address names.'],
  ['query', 'Query', 'What the address asks for.'],
  ['header', 'Headers', 'What goes along with it.'],
  ['cookie', 'Cookies', 'What a browser would remember.'],
] as const;

/** What was typed so far. The next operation often takes the same. */
export interface FilledForm extends Pick<OperationInput, 'values' | 'typed'> {
  /** By operation: each takes JSON of its own. */
  bodies: Readonly<Record<string, string>>;
}

/** One operation of the service with a field for all that it takes. */
export function OperationForm({
  operation,
  envKeys,
  environment,
  filled: { values, typed, bodies },
  onFill,
  onSend,
  answer,
  ...sender
}: Sender & {
  operation: ApiOperation;
  filled: FilledForm;
  /**
   * Takes a change instead of a finished form, so an edit is made to what the owner knows at that
   * moment and leaves the other fields alone.
   */
  onFill: (change: (known: FilledForm) => FilledForm) => void;
  envKeys: ApiCatalogService['credentials'];
  environment: ApiEnvironment;
}) {
  const { id, method, path, summary, description, parameters, requestBody, auth } = operation;
  // An emptied body is '' and stays empty, since ?? moves on to the example only where this
  // operation has no text of its own. An untouched example is also what gets sent.
  const json = bodies[id] ?? requestBody?.example ?? '';
  // Off asks curlFor for 'share', with a placeholder for each credential; on asks for 'copy',
  // which writes out the typed ones. Path and query values are in the command either way.
  const [open, setOpen] = useState(false);
  const input: OperationInput = { operation, values, typed, envKeys, json };
  // Gives null for a group without fields, so no empty heading appears. The key is needed because
  // the calls below come from a map over SECTIONS.
  const section = (title: string, about: string, fields: readonly ApiField[]) =>
    fields.length > 0 ? (
      <FormSection key={title} title={title} about={about}>
        {fields.map((field) => (
          <FieldRow
            key={`${field.location} ${field.name}`}
            field={field}
            value={values[field.name] ?? ''}
            onChange={(value) =>
              onFill((known) => ({ ...known, values: { ...known.values, [field.name]: value } }))
            }
          />
        ))}
      </FormSection>
    ) : null;
  // JSON is edited as one text, other bodies field by field. Without a request body the list of
  // fields is empty and no section is drawn.
  const takesJson = requestBody?.contentType === 'application/json';
  // Without them it would be the address of something else.
  const missing = parameters.filter(
    ({ location, required, name }) => location === 'path' && required && !values[name]?.trim(),
  );
  // For /reports/{id} with id blank or only spaces, missing holds that field: Send is disabled and
  // the note names it. A required query, header or body field is marked in its row but doesn't
  // hold the call back.
  return (
    <section aria-label={summary} className="space-y-4">
      <CallTitle title={summary} method={method} path={path}>
        {sender.base ? (
          <CopyButton
            variant="outline"
            size="sm"
            label="Copy as curl"
            text={() => curlFor(input, sender.base!, open ? 'copy' : 'share')}
          />
        ) : null}
        <SendCallButton
          {...sender}
          isIncomplete={missing.length > 0}
          onClick={() => onSend(callFor(input))}
        />
      </CallTitle>
      {missing.length > 0 ? (
        <p className="text-muted-foreground text-xs">
          Fill in {missing.map(({ name }) => name).join(' and ')} first: the address is made with it.
        </p>
      ) : null}
      {answer}
      {description && description !== summary ? (
        <p className="whitespace-pre-line text-muted-foreground text-sm">{description}</p>
      ) : null}
      {auth.length > 0 ? (
        <Authorization
          auth={auth}
          envKeys={envKeys}
          environment={environment}
          typed={typed}
          onType={(scheme, text) =>
            onFill((known) => ({ ...known, typed: { ...known.typed, [scheme]: text } }))
          }
          footer={
            // biome-ignore lint/a11y/noLabelWithoutControl: the switch is inside
            <label className="flex items-center gap-2 text-muted-foreground text-xs">
              <Switch checked={open} onCheckedChange={setOpen} />
              Copy what I typed here along with the command
            </label>
          }
        />
      ) : null}
      {SECTIONS.map(([location, title, about]) =>
        section(
          title,
          about,
          parameters.filter((field) => field.location === location),
        ),
      )}
      {takesJson ? (
        <FormSection title="Body" about={requestBody.description ?? 'What you send, as JSON.'}>
          <Textarea
            aria-label="Body"
            spellCheck={false}
            value={json}
            onChange={(event) => {
              const text = event.target.value;
              onFill((known) => ({ ...known, bodies: { ...known.bodies, [id]: text } }));
            }}
            className="max-h-80 min-h-24 font-mono text-xs"
          />
        </FormSection>
      ) : (
        section(
          'Body',
          requestBody?.description ?? 'What you send, field by field.',
          requestBody?.fields ?? [],
        )
      )}
    </section>
  );
}

/** A list can't have an entry without a value. */
const NOT_SET = 'not set';
const YES_OR_NO = ['true', 'false'];

/**
 * One field with its label and one of three controls: a file button wins over a list, and a list
 * over free text. Whatever the control, the value is text and '' means not filled in.
 */
function FieldRow({
  field,
  value,
  onChange,
}: {
  field: ApiField;
  value: string;
  onChange: (value: string) => void;
}) {
  const { name, location, required, description, type, format, options, file } = field;
  const id = useId();
  // Options that the field names come first. A boolean without any gets true and false, and an
  // empty list here leads to the text input.
  const allowed = options.length > 0 ? options : type === 'boolean' ? YES_OR_NO : [];
  const choose = async () => {
    // Without a desktop API this is undefined, and a closed dialog may bring no path; in both
    // cases the earlier choice stays.
    const picked = await desktopApi()?.selectFile();
    if (picked?.path) onChange(picked.path);
  };
  // In the list NOT_SET stands for '' and is turned back into it on choosing, so the words 'not
  // set' never reach the request. A required field has no such entry and starts with nothing
  // chosen.
  return (
    <div className="grid gap-x-4 gap-y-1 @lg:grid-cols-[minmax(0,1fr)_minmax(0,1fr)]">
      <div className="min-w-0">
        <label htmlFor={id} className="flex flex-wrap items-baseline gap-x-2">
          <Mono className="break-all text-sm">{name}</Mono>
          <span className="text-faint text-xs">{[type, format].filter(Boolean).join(' · ')}</span>
          {required ? <span className="text-warning text-xs">required</span> : null}
        </label>
        <p className="text-muted-foreground text-xs">{description ?? `${location} parameter`}</p>
      </div>
      {file ? (
        <Button id={id} variant="outline" size="sm" className="min-w-0 justify-start" onClick={choose}>
          <FileUp aria-hidden="true" />
          <span className={cn('truncate', !value && 'text-muted-foreground')}>
            {value || 'Choose a file'}
          </span>
        </Button>
      ) : allowed.length > 0 ? (
        <Select
          id={id}
          value={value || (required ? '' : NOT_SET)}
          onChange={(next) => onChange(next === NOT_SET ? '' : next)}
          options={[
            ...(required ? [] : [{ value: NOT_SET, label: 'Not set' }]),
            ...allowed.filter(Boolean).map((option) => ({ value: option, label: option })),
          ]}
        />
      ) : (
        <Input
          id={id}
          value={value}
          spellCheck={false}
          autoComplete="off"
          placeholder={required ? 'Required' : 'Optional'}
          onChange={(event) => onChange(event.target.value)}
          className="font-mono text-xs"
        />
      )}
    </div>
  );
}
