'use client';

import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { askTitle } from '@/common/cards/agent-blocks.pure';
import type { ContextTag } from '@/common/mentions/context-block.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { useModelToSend } from '@/src/components/agents/use-default-model';
import { QuestionNotice } from '@/src/components/ai-tasks/thread-question';
import { ComposerField, type ComposerHandle } from '@/src/components/composer/composer-field';
import { COMPOSER_BOX, ComposerToolbar } from '@/src/components/composer/composer-toolbar';
import { AddContext, ContextTags } from '@/src/components/composer/context-tag-input';
import { PromptInput, usePromptInput } from '@/src/components/composer/prompt-input';
import { PromptModelPicker } from '@/src/components/composer/prompt-model-picker';
import { AttachmentPreviews } from '@/src/components/files/attachment-previews';
import { Button, ErrorNote, Input } from '@/src/components/kit';
import { type ChatSendOptions, useChatSend } from './use-chat-send';
import type { TaskFiles } from './use-task-files';

/**
 * `model` and `tags` are left out because the composer holds them itself and adds them when it
 * calls `useChatSend`.
 */
export interface ChatComposerProps extends Omit<ChatSendOptions, 'model' | 'tags'> {
  /**
   * Given by a caller that has to reach the field too, as the thread does to share it with its
   * log.
   */
  ref?: RefObject<ComposerHandle | null>;
  /** What the thread runs on; without one the team's own choice. */
  usualModel?: string | null;
  /**
   * Both only go on to the toolbar; sending is not held back here while something runs.
   */
  running?: boolean;
  onStop?: () => unknown;
  /** What is to be done before an agent hears of it. */
  onSending?: () => Promise<void>;
}

/** Where one writes the task of the window, and later what else is wanted. */
export function ChatComposer({ ref, usualModel, running, onStop, onSending, ...options }: ChatComposerProps) {
  const { projectId, primaryTask, uploads, question } = options;
  // Null until someone picks a model. The field gets this raw choice, while the picker and the
  // sending get the resolved `model`.
  const [chosen, setChosen] = useState<string | null>(null);
  const [offered, knownModel] = useModelToSend(chosen, usualModel);
  // An empty text stands for a model that is not known yet. Submitting waits for `knownModel`
  // before anything is sent.
  const model = offered ?? '';
  const [tags, setTags] = useState<readonly ContextTag[]>([]);
  const { send, problem, report, settle } = useChatSend({ ...options, model, tags });
  // The submit below waits twice before it sends, and a render in between may have made a new
  // `send` with another model. The ref is read after the waiting, so the latest one is called and
  // not the one that the handler closed over.
  const sendNow = useRef(send);
  sendNow.current = send;
  const own = useRef<ComposerHandle>(null);
  // The caller's ref wins. `own` is still created on each render, since a hook can't be called
  // conditionally.
  const field = ref ?? own;
  // The window is there to be written into.
  useLayoutEffect(() => field.current?.greet(), [field]);
  return (
    <PromptInput
      onSubmit={async (written) => {
        // The failure is told and then thrown again: the throw is what keeps `onSending` and the
        // sending from running without a model.
        await knownModel().catch((failure) => {
          report(messageOf(failure));
          throw failure;
        });
        // Comes after the model is settled and before the message goes out. If it rejects, nothing
        // is sent.
        await onSending?.();
        await sendNow.current(written);
        // Reached only when sending did not throw, so a failed attempt keeps its tags for the next
        // one.
        setTags([]);
      }}
      question={question}
      onError={({ message }) => report(message)}
      aria-label={primaryTask ? 'Follow-up' : 'Task'}
      className={`${COMPOSER_BOX} mx-3 mb-3 shrink-0`}
    >
      <QuestionNotice question={question} />
      <AttachmentPreviews
        tone="surface"
        className="px-3.5 pt-3"
        items={uploads.files.map(({ id, name, type, previewUrl, description, isUploading }) => ({
          id,
          name,
          note: description,
          uploading: isUploading,
          previewUrl: type.startsWith('image/') ? previewUrl : undefined,
        }))}
        onRemove={(id) => {
          // The button just pressed goes away with its preview, and the keyboard focus would be
          // lost with it.
          uploads.remove(id);
          field.current?.focus();
        }}
      />
      <ContextTags tags={tags} onTagsChange={setTags} className="px-3.5 pt-3" />
      <FilesToDescribe onAttach={uploads.attach} onNone={settle} />
      <ComposerField
        ref={field}
        projectId={projectId ?? ''}
        folder={primaryTask ? primaryTask.directory : options.folder}
        contextTags={tags}
        model={chosen}
        placeholder={
          question
            ? `Answer “${askTitle(question.ask)}”`
            : primaryTask
              ? 'Ask for a change, or for what comes next'
              : 'Describe the task'
        }
      />
      {problem ? <ErrorNote compact reason={problem} className="mx-3.5 mb-1" /> : null}
      <ComposerToolbar running={running} onStop={onStop}>
        <AddContext tags={tags} onTagsChange={setTags} projectId={projectId ?? undefined} />
        <PromptModelPicker selectedModel={model} onModelChange={setChosen} />
      </ComposerToolbar>
    </PromptInput>
  );
}

/** An agent gets files with a word on what they are for: one for all that were picked together. */
function FilesToDescribe({ onAttach, onNone }: { onAttach: TaskFiles['attach']; onNone: () => void }) {
  // These are the files picked but not yet described. `attach` moves them from here into the
  // uploads, which are what the previews show.
  const { files, remove, focusField } = usePromptInput();
  const [text, setText] = useState('');
  const isNone = files.length === 0;
  // Lets the effect call the latest `onNone` without depending on it; otherwise a new function on
  // each render would run the effect again.
  const tellNone = useEffectEvent(onNone);
  // Runs when the last picked file goes, whether attached or taken off, and also on mount, when
  // there is usually none.
  useEffect(() => {
    if (isNone) tellNone();
  }, [isNone]);
  if (isNone) return null;
  const description = text.trim();
  const attach = () => {
    if (!description) return;
    // A file's own note goes before the common text. With "logo" on one of two files and "for the
    // site" typed here, the first is described as "logo" and the second as "for the site". A note
    // of blanks counts as none.
    void onAttach(files.map(({ file, note }) => ({ file, description: note?.trim() || description })));
    for (const { id } of files) remove(id);
    // Returning null does not unmount this component, so its state lives on. Without this the old
    // words would already stand there for the next files.
    setText('');
    // This field goes, and the message is still to be written.
    focusField.current?.();
  };
  return (
    <div className="flex items-center gap-2 px-3.5 pt-3">
      <Input
        autoFocus
        value={text}
        onChange={({ target }) => setText(target.value)}
        onKeyDown={(event) => {
          // Enter in an input submits the form around it by default. Here it must only attach, so
          // the default is stopped, even when the text is still empty.
          if (event.key !== 'Enter') return;
          event.preventDefault();
          attach();
        }}
        aria-label="What are these files for?"
        placeholder={files.length === 1 ? 'What is this file for?' : 'What are these files for?'}
      />
      <Button size="sm" disabled={!description} onClick={attach}>
        Attach
      </Button>
    </div>
  );
}
