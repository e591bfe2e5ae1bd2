'use client';

import { Paperclip } from 'lucide-react';
import {
  type KeyboardEvent,
  type ReactNode,
  type Ref,
  useImperativeHandle,
  useMemo,
  useRef,
  useState,
} from 'react';
import { localAgentModelValue } from '@/common/agents/model-ids.pure';
import { selectionContext } from '@/common/mentions/selection-context.pure';
import type { ConversationArtifact } from '@/common/steps/conversation-records';
import { roleMeta } from '@/common/tasks/roles.pure';
import ModelPicker, {
  localAgentIdFromModel,
  localEffortFromModel,
  localModelFromModel,
} from '@/src/components/agents/local-agent-models';
import { AttachmentPreviews } from '@/src/components/common/attachment-previews';
import { Button, ErrorNote } from '@/src/components/kit';
import type { MentionItem } from '@/src/components/mention/mention-filter.pure';
import { MentionPopup } from '@/src/components/mention/mention-popup';
import { MentionTextarea } from '@/src/components/mention/mention-textarea';
import { useMentionAutocomplete } from '@/src/components/mention/use-mention-autocomplete';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { SelectionChip, useCanvasSelection } from './canvas-selection';
import {
  type PromptFile,
  PromptInput,
  PromptInputProvider,
  PromptInputSubmit,
  usePromptInput,
} from './prompt-input';
import {
  type ComposedMessage,
  composeMessage,
  isEmployee,
  roleLabel,
  type Teammates,
} from './send-target.pure';

/**
 * What a parent can do to the field from outside. The implementation lives in `Field`, which has
 * the text and the textarea.
 */
export interface ComposerHandle {
  /** Puts a text into the field, for the user to send or to change. */
  fill: (text: string) => void;
  /** Adds a mention behind what is written there. */
  insert: (mention: string) => void;
  focus: () => void;
}

export interface RunOn {
  agentType?: string | null;
  model?: string | null;
  effort?: string | null;
}

export interface TaskComposerProps {
  ref?: Ref<ComposerHandle>;
  projectId: string;
  placeholder?: string;
  /** Who can be addressed. */
  teammates: Teammates;
  /** Where the team works, and what it made there: files to point at. */
  folder?: string | null;
  artifacts?: readonly ConversationArtifact[];
  runOn?: RunOn;
  /**
   * Without this callback the agent picker isn't drawn, whatever `runOn` says.
   */
  onRunOnChange?: (runOn: RunOn) => void;
  /** Nothing can be sent now; the reason stands in the field. */
  locked?: string | false;
  /** An agent answers; the button then stops it while the field is empty. */
  running?: boolean;
  /**
   * Without it the button stays disabled while an agent runs and the field is empty.
   */
  onStop?: () => unknown;
  /** Sends the message. Its text and files come back into the field when this fails. */
  onSend: (message: ComposedMessage) => Promise<unknown>;
  /** Above the field. */
  notices?: ReactNode;
  /** Beside the agent picker. */
  controls?: ReactNode;
}

/** Where one writes to the team: text with mentions, files, and the point one has selected in the running app. */
export function TaskComposer(props: TaskComposerProps) {
  // `Field` and `Toolbar` share the text and the files through `usePromptInput`, so the provider
  // has to stand above the whole form.
  return (
    <PromptInputProvider>
      <ComposerForm {...props} />
    </PromptInputProvider>
  );
}

export { TaskComposer as AgentComposer };

interface FileOnDisk extends PromptFile {
  path: string;
}

/** Agents open files where they lie. What lies nowhere, such as a pasted picture, is put into a folder first. */
async function onThisComputer({ file, ...attachment }: PromptFile & { file: File }): Promise<FileOnDisk> {
  const desktop = desktopApi();
  // An empty path counts as none, just like a missing desktop API, and sends the file down the
  // branch that hands over its bytes.
  const known = desktop?.getPathForFile(file);
  const [saved] = known
    ? ((await desktop?.attachPaths([known])) ?? [])
    : ((await desktop?.attachBytes([{ name: file.name, bytes: new Uint8Array(await file.arrayBuffer()) }])) ??
      []);
  // Also reached where there is no desktop API: both branches then yield an empty list, so no
  // attachment can be converted there.
  if (!saved) throw new Error(`“${file.name}” can’t be read. Attach it again, or remove it.`);
  return { ...attachment, path: saved.path };
}

function ComposerForm({
  ref,
  projectId,
  placeholder = 'Write to your team',
  teammates,
  folder,
  artifacts,
  locked = false,
  onSend,
  notices,
  ...rest
}: TaskComposerProps) {
  const [error, setError] = useState<string | null>(null);
  const { selection, clear } = useCanvasSelection();

  // Runs with files that `onThisComputer` has already converted, which is why each has a `path` to
  // pass on.
  const send = async ({ text, files }: { text: string; files: FileOnDisk[] }) => {
    const attached = files.map(({ filename, path, note }) => ({ name: filename, path, note }));
    // `composeMessage` gives back either a message or an object with an `error`. A selected point
    // of the running app goes along as one more piece of context.
    const message = composeMessage(text, attached, teammates, selection ? [selectionContext(selection)] : []);
    setError(null);
    try {
      // A message that can't be composed takes the same way out as a failed send. It leaves before
      // `clear`, so the selection stays.
      if ('error' in message) throw new Error(message.error);
      clear();
      await onSend(message);
    } catch (failure) {
      setError((failure as Error).message || 'That couldn’t be sent. Try again.');
      // Showing the error isn't enough: the rejection has to reach `PromptInput`, or the submit
      // would count as done and the text and files would not come back.
      throw failure;
    }
  };
  return (
    <PromptInput<FileOnDisk>
      convert={onThisComputer}
      onSubmit={send}
      onError={({ message }) => setError(message)}
      aria-label="Message"
      className="rounded-xl border border-input bg-raised shadow-sm transition-[border-color,box-shadow] focus-within:border-primary/60 focus-within:ring-3 focus-within:ring-primary/12"
    >
      <div className="px-1.5 pt-1.5 empty:hidden">{notices}</div>
      <Field handle={ref} {...{ projectId, placeholder, teammates, folder, artifacts, locked }} />
      {error ? (
        <div className="px-3.5 pb-1">
          <ErrorNote compact reason={error} />
        </div>
      ) : null}
      <Toolbar locked={locked} {...rest} />
    </PromptInput>
  );
}

function Field({
  handle,
  projectId,
  placeholder,
  teammates,
  folder,
  artifacts = NOTHING,
  locked,
}: Pick<TaskComposerProps, 'projectId' | 'placeholder' | 'teammates' | 'folder' | 'artifacts' | 'locked'> & {
  handle?: Ref<ComposerHandle>;
}) {
  const { text, setText, files, remove, annotate, addFiles } = usePromptInput();
  const textarea = useRef<HTMLTextAreaElement>(null);
  // Each keystroke renders this component again, since the text is in the shared state. The memos
  // keep both lists the same objects until their sources change.
  const agents = useMemo(() => teammateItems(teammates), [teammates]);
  const madeFiles = useMemo(() => artifactItems(artifacts, folder), [artifacts, folder]);
  const mention = useMentionAutocomplete({
    textareaRef: textarea,
    value: text,
    onChange: setText,
    projectId,
    agents,
    madeFiles,
    folder,
  });

  // There is no dependency list on purpose of `insert`: it reads `text` from its own render, so
  // the handle must be rebuilt with each one or it would append to an old text.
  useImperativeHandle(handle, () => {
    const focus = () => textarea.current?.focus();
    const fill = (next: string) => {
      setText(next);
      // The new text isn't in the textarea until React has rendered it. Placing the cursor right
      // away would measure against the old value, so it waits for the next frame and then goes to
      // the end.
      requestAnimationFrame(() => {
        focus();
        textarea.current?.setSelectionRange(next.length, next.length);
      });
    };
    const insert = (token: string) => fill(`${[text.trimEnd(), token].filter(Boolean).join(' ')} `);
    return { focus, fill, insert };
  });

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    // The mention list sees the key first and may claim it with `preventDefault`; the check below
    // depends on this order.
    mention.handleKeyDown(event);
    // Shift+Enter keeps its line break, and an Enter that confirms a word in an input method must
    // not send the message.
    if (event.defaultPrevented || event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing)
      return;
    // With the list open, Enter belongs to it; without a match in it, to the text.
    if (mention.isOpen) return;
    // Comes before the check for text, so Enter adds no line break to a blank field either.
    event.preventDefault();
    // `requestSubmit` fires the form's submit event, which `form.submit()` would skip. Files alone
    // don't go out this way: there must be some text.
    if (text.trim() && !locked) event.currentTarget.closest('form')?.requestSubmit();
  };
  return (
    <div className="relative px-3.5 pt-2.5">
      <MentionPopup {...mention} onSelect={mention.handleSelect} onClose={mention.close} />
      <div className="mb-2 flex flex-wrap gap-2 empty:hidden">
        <SelectionChip />
        <AttachmentPreviews
          tone="surface"
          items={files.map(({ id, filename, mediaType, url, note }) => ({
            ...{ id, name: filename, note },
            previewUrl: mediaType.startsWith('image/') ? url : undefined,
          }))}
          onRemove={remove}
          onNoteChange={annotate}
        />
      </div>
      <MentionTextarea
        textareaRef={textarea}
        value={text}
        onChange={mention.handleInputChange}
        onKeyDown={onKeyDown}
        onFilesDropped={addFiles}
        disabled={Boolean(locked)}
        placeholder={locked || placeholder}
        aria-label="Message"
        rows={1}
        className="max-h-60 overflow-y-auto text-base"
      />
    </div>
  );
}

/**
 * One shared empty list as the default for `artifacts`. A literal `[]` there would be a new object
 * on each render and make the memo in `Field` compute every time.
 */
const NOTHING: readonly never[] = [];

/** The latest first, each file once, with the place inside the team's folder that it lies at. */
function artifactItems(artifacts: readonly ConversationArtifact[], folder?: string | null): MentionItem[] {
  // Artifacts without a local path can't be pointed at and drop out. Reversing puts the latest
  // first, provided the list comes oldest first.
  const paths = artifacts.flatMap(({ local_path: path }) => (path ? [path] : [])).reverse();
  // A Set keeps the first of equal entries, so this must follow the reversal: a, b, c, a turns
  // into a, c, b.
  return [...new Set(paths)].map((path) => {
    // With the folder "/w/app", "/w/app/src/x.ts" gets the label "x.ts" and the description "src".
    // The slash in the prefix keeps "/w/app2/x.ts" from counting as inside; such a path is
    // described in full.
    const inside = folder && path.startsWith(`${folder}/`) ? path.slice(folder.length + 1) : path;
    const parts = inside.split('/');
    const label = parts.pop() ?? path;
    return { id: `made-${path}`, type: 'file', label, description: parts.join('/'), value: path };
  });
}

/** The team as it can be mentioned; whom the owner switched off isn't offered. */
function teammateItems({ roles, cloudAgents }: Teammates): MentionItem[] {
  // The prefixes keep a role and a cloud agent with equal ids apart in the list, while `value`
  // carries the bare id. The role "pm" is left out even when enabled. `name!` counts on
  // `isEmployee` passing agents that have a name.
  return [
    ...roles
      .filter(({ enabled, role }) => enabled && role !== 'pm')
      .map(
        ({ id, role }): MentionItem => ({
          ...{ id: `role-${id}`, type: 'agent', value: id, label: roleLabel(role) },
          description: roleMeta(role)?.blurb ?? 'Teammate',
        }),
      ),
    ...cloudAgents.filter(isEmployee).map(
      ({ id, name, role }): MentionItem => ({
        ...{ id: `cloud-${id}`, type: 'cloud_agent', value: id, label: name!.trim() },
        description: role || 'Employee',
      }),
    ),
  ];
}

function Toolbar({
  locked,
  running = false,
  onStop,
  runOn,
  onRunOnChange,
  controls,
}: Pick<TaskComposerProps, 'locked' | 'running' | 'onStop' | 'runOn' | 'onRunOnChange' | 'controls'>) {
  const { text, chooseFiles } = usePromptInput();
  // A locked field counts as blank whatever it holds. So while an agent runs, the button still
  // stops it when locked; with text in an unlocked field it sends instead.
  const isBlank = text.trim() === '' || Boolean(locked);
  // The picker knows a choice as one combined value. Without an agent type it is the empty string,
  // whatever model or effort is set.
  const chosen = runOn?.agentType ? localAgentModelValue(runOn.agentType, runOn.model, runOn.effort) : '';
  return (
    <div className="flex items-center gap-0.5 px-2 pt-1 pb-2">
      <Button
        variant="ghost"
        size="icon-xs"
        className="size-7"
        disabled={Boolean(locked)}
        onClick={chooseFiles}
        aria-label="Attach a file"
        title="Attach a file"
      >
        <Paperclip aria-hidden="true" className="size-4" />
      </Button>
      {onRunOnChange ? (
        <ModelPicker
          compact
          withCloud={false}
          label="Who answers"
          selectedModel={chosen}
          disabled={Boolean(locked)}
          onModelChange={(id) =>
            onRunOnChange({
              agentType: localAgentIdFromModel(id),
              model: localModelFromModel(id) ?? '',
              effort: localEffortFromModel(id) ?? '',
            })
          }
        />
      ) : null}
      {controls}
      <span className="flex-1" />
      <PromptInputSubmit
        status={running && isBlank ? 'streaming' : 'ready'}
        onStop={onStop && (() => void onStop())}
        disabled={isBlank && !(running && onStop)}
      />
    </div>
  );
}
