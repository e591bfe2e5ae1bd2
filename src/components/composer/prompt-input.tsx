'use client';

import { ArrowUp, Square } from 'lucide-react';
import {
  type ComponentProps,
  createContext,
  type DragEvent,
  type FormEvent,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  type RefObject,
  useCallback,
  useContext,
  useEffect,
  useEffectEvent,
  useMemo,
  useRef,
  useState,
} from 'react';
import { toast } from 'sonner';
import { messageOf } from '@/common/text/error-message.pure';
import { type DraftFile, keepDraftFiles, readDraftFiles } from '@/src/components/common/draft-files';
import { keepDraft, readDraft, returnToDraft, showDraft } from '@/src/components/common/drafts';
import { fileAsDataUrl } from '@/src/components/common/file-upload';
import { cn, IconButton, useIsHere } from '@/src/components/kit';
import { useEarlyFiles } from './early-files';
import { splitDropped } from './mention/dropped-files';
import { type FileLimits, type PromptFile, type PromptFileError, takeFiles } from './prompt-files.pure';
import { useMeantFor } from './use-meant-for';

interface AttachedFile extends PromptFile {
  file: File;
}

interface PromptStore {
  /** Names the place that text and files are kept for. */
  draft?: string;
  text: string;
  setText: (text: string) => void;
  files: readonly AttachedFile[];
  add: (files: readonly File[], limits?: FileLimits) => PromptFileError | undefined;
  remove: (id: string) => void;
  annotate: (id: string, note: string) => void;
  /** Empties the prompt at once, for it to be sent; what couldn't be sent is put back. With other `words` its own stay. */
  take: (words?: string) => TakenPrompt;
  /** What was taken and can't go out yet stays kept with the draft. Null once it goes. */
  hold: (taken: TakenPrompt | null) => void;
  putBack: (taken: TakenPrompt) => void;
}

interface TakenPrompt {
  text: string;
  files: readonly AttachedFile[];
}

const release = (files: readonly AttachedFile[]) => {
  for (const { url } of files) URL.revokeObjectURL(url);
};

const attach = ({ file, note }: DraftFile): AttachedFile => ({
  type: 'file',
  id: crypto.randomUUID(),
  filename: file.name,
  mediaType: file.type,
  url: URL.createObjectURL(file),
  file,
  note,
});

/** What outlives the page of them. */
const lastingPart = (files: readonly AttachedFile[]): DraftFile[] =>
  files.map(({ file, note }) => ({ file, note }));

function usePromptStore(draft?: string): PromptStore {
  const [text, setText] = useState(() => readDraft(draft));
  const [held, hold] = useState<TakenPrompt | null>(null);
  useEffect(() => keepDraft(draft, [held?.text, text].filter(Boolean).join('\n')), [draft, held, text]);
  useEffect(() => showDraft(draft, setText), [draft]);
  const [files, setFiles] = useState<readonly AttachedFile[]>([]);
  const [isRead, setRead] = useState(false);
  useEffect(() => {
    let gone = false;
    void readDraftFiles(draft).then((kept) => {
      if (gone) return;
      setRead(true);
      if (kept.length > 0) setFiles((own) => [...kept.map(attach), ...own]);
    });
    return () => {
      gone = true;
    };
  }, [draft]);
  useEffect(() => {
    if (isRead) keepDraftFiles(draft, lastingPart([...(held?.files ?? []), ...files]));
  }, [draft, isRead, held, files]);
  const current = useRef<TakenPrompt>({ text, files });
  current.current = { text, files };
  const left = useRef(false);
  useEffect(() => {
    left.current = false;
    return () => {
      left.current = true;
      release(current.current.files);
    };
  }, []);

  const add = useCallback((more: readonly File[], limits: FileLimits = {}) => {
    const { taken, error } = takeFiles(more, current.current.files.length, limits);
    const items = taken.map((file) => attach({ file }));
    if (items.length > 0) setFiles((known) => [...known, ...items]);
    return error;
  }, []);
  const annotate = useCallback(
    (id: string, note: string) =>
      setFiles((known) => known.map((file) => (file.id === id ? { ...file, note } : file))),
    [],
  );
  const remove = useCallback((id: string) => {
    release(current.current.files.filter((file) => file.id === id));
    setFiles((known) => known.filter((file) => file.id !== id));
  }, []);
  const take = useCallback((words?: string) => {
    const { text, files } = current.current;
    if (words === undefined) setText('');
    setFiles([]);
    return { text: words ?? text, files };
  }, []);
  const putBack = useCallback(
    (taken: TakenPrompt) => {
      // Whoever left may be back already, at a field that is another one.
      if (left.current) {
        returnToDraft(draft, taken.text);
        void readDraftFiles(draft).then((kept) =>
          keepDraftFiles(draft, [...lastingPart(taken.files), ...kept]),
        );
        return;
      }
      // What was written meanwhile stays, below.
      setText((written) => [taken.text, written].filter(Boolean).join('\n'));
      setFiles((known) => [...taken.files, ...known]);
    },
    [draft],
  );
  return useMemo(
    () => ({ draft, text, setText, files, add, remove, annotate, take, hold, putBack }),
    [draft, text, files, add, remove, annotate, take, putBack],
  );
}

const Store = createContext<PromptStore | null>(null);

/**
 * Lets parts outside the form read and change its text and files. With a `draft`, a name for the place it stands
 * in, text that wasn't sent is there again when one comes back.
 */
export function PromptInputProvider({ draft, children }: { draft?: string; children: ReactNode }) {
  return <Store value={usePromptStore(draft)}>{children}</Store>;
}

/** For those parts. */
export function useSharedPrompt(): PromptStore {
  const store = useContext(Store);
  if (!store) throw new Error('This part belongs inside a PromptInputProvider.');
  return store;
}

export interface PromptInputScope extends PromptStore {
  /** Files that are still being handed over. */
  pending: ReadonlySet<string>;
  /** Opens the system's file chooser. */
  chooseFiles: () => void;
  addFiles: (files: readonly File[]) => void;
  /** Goes on where one writes. */
  focusField: RefObject<(() => void) | null>;
  /** Sending answers the open question. */
  isAnswer: boolean;
  /** Sends words from elsewhere with the files that wait here; absent where none do. */
  sendWithFiles?: (words: string) => void;
  /** Takes dropped folders: there is nothing in them that could be attached. */
  takesFolders: RefObject<((folders: readonly File[]) => unknown) | null>;
}

const Scope = createContext<PromptInputScope | null>(null);

export function usePromptInput(): PromptInputScope {
  const scope = useContext(Scope);
  if (!scope) throw new Error('This part belongs inside a PromptInput.');
  return scope;
}

/** A file that can't be read stops the send: its address means nothing outside this page. */
async function withContent({ file, ...attachment }: AttachedFile): Promise<PromptFile> {
  return { ...attachment, url: await fileAsDataUrl(file) };
}

export interface WrittenPrompt<F extends PromptFile = PromptFile> {
  text: string;
  files: F[];
  /** The question that was open as the text was begun. */
  answers?: string;
}

export type PromptInputProps<F extends PromptFile = PromptFile> = Omit<
  ComponentProps<'form'>,
  'onSubmit' | 'onError'
> &
  FileLimits & {
    multiple?: boolean;
    /** Files may be dropped anywhere in the window. */
    globalDrop?: boolean;
    /** Keeps the chooser's own field empty together with the attachments, for forms that are read as such. */
    syncHiddenInput?: boolean;
    onError?: (error: PromptFileError) => void;
    /** What it throws, or rejects with, leaves text and files as they are. */
    onSubmit: (message: WrittenPrompt<F>, event: FormEvent<HTMLFormElement>) => unknown;
    /** An agent waits for words to answer it. Null until it is known whether one does. */
    question?: { id: string } | null;
    /** Resolves once messages can go out, for a page that may be left before. */
    ready?: () => Promise<unknown>;
    /** How a file is handed over; by default with its whole content. */
    convert?: (file: PromptFile & { file: File }) => Promise<F>;
    /** Hands files over while the message is still being written. */
    early?: boolean;
  };

/** A text and files that are sent together. */
export function PromptInput<F extends PromptFile = PromptFile>(props: PromptInputProps<F>) {
  const shared = useContext(Store);
  return shared ? <PromptForm {...props} store={shared} /> : <OwnPromptInput {...props} />;
}

function OwnPromptInput<F extends PromptFile>(props: PromptInputProps<F>) {
  return <PromptForm {...props} store={usePromptStore()} standalone />;
}

function PromptForm<F extends PromptFile>({
  accept,
  maxFiles,
  maxFileSize,
  multiple = true,
  globalDrop = false,
  syncHiddenInput = false,
  onError,
  onSubmit,
  question,
  ready,
  convert = withContent as unknown as (file: PromptFile & { file: File }) => Promise<F>,
  early = false,
  store,
  standalone = false,
  children,
  ...rest
}: PromptInputProps<F> & { store: PromptStore; standalone?: boolean }) {
  const chooser = useRef<HTMLInputElement>(null);
  const form = useRef<HTMLFormElement>(null);
  const isHere = useIsHere();
  // What an input method still holds is written, too.
  const [isComposing, setComposing] = useState(false);
  const written = isComposing ? `${store.text}…` : store.text;
  const { answers, stay } = useMeantFor(written, question, store.draft);

  const addFiles = (files: readonly File[]) => {
    tellChange(form.current);
    const error = store.add(files, { accept, maxFiles, maxFileSize });
    if (error) onError?.(error);
  };
  const focusField = useRef<(() => void) | null>(null);
  const takesFolders = useRef<((folders: readonly File[]) => unknown) | null>(null);
  useFileDrop(globalDrop, form, (files, folders) => {
    if (files.length > 0) addFiles(files);
    if (folders.length > 0) (takesFolders.current ?? addFiles)(folders);
  });
  const unreadable = ({ message }: Error) => onError?.({ code: 'unreadable', message });
  const { pending, result } = useEarlyFiles(early, store, convert, unreadable);

  // Who was told to wait for them has waited.
  const isPending = pending.size > 0;
  const toldToWait = useRef(false);
  useEffect(() => {
    if (isPending || !toldToWait.current) return;
    toldToWait.current = false;
    tellChange(form.current);
  }, [isPending]);

  const fromElsewhere = useRef<string>(undefined);
  const submit = async (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault();
    const words = fromElsewhere.current;
    fromElsewhere.current = undefined;
    if (isPending) {
      // It may be picked again before they are there.
      if (words && !store.text.startsWith(words)) store.putBack({ text: words, files: [] });
      toldToWait.current = true;
      onError?.({ code: 'pending', message: 'Please wait for files to finish uploading' });
      return;
    }
    const written = new FormData(event.currentTarget).get('message');
    const taken = store.take(words);
    const meantFor = words === undefined ? answers : undefined;
    const text = standalone && !taken.text && typeof written === 'string' ? written : taken.text;
    if (standalone) form.current?.reset();
    if (syncHiddenInput && chooser.current) chooser.current.value = '';
    try {
      if (ready) {
        store.hold({ ...taken, text });
        await ready();
        store.hold(null);
      }
      const files = await Promise.all(taken.files.map(result)).catch((error: Error) => {
        unreadable(error);
        throw error;
      });
      await onSubmit({ text, files, answers: meantFor }, event);
      release(taken.files);
    } catch (failure) {
      // Whoever refused the message has said why; it stays for another try.
      stay(meantFor);
      store.putBack({ ...taken, text });
      if (isHere()) return;
      const description = `What you wrote is back in its field. ${messageOf(failure)}`.trim();
      toast.error('Your message wasn’t sent', { description });
    }
  };

  /** Whoever has chosen something beside the field, and writes on, means the field. */
  const passOn = (event: KeyboardEvent<HTMLFormElement>) => {
    const { target, currentTarget } = event;
    const isButton = target instanceof HTMLButtonElement && currentTarget.contains(target);
    const isShortcut = event.ctrlKey || event.metaKey || event.altKey;
    if (isButton && !isShortcut && /^\S$/u.test(event.key)) focusField.current?.();
  };
  /** So does whoever presses an empty place of the frame: nothing there takes the keyboard, or was marked. */
  const goToField = ({ target, currentTarget }: MouseEvent<HTMLFormElement>) => {
    const isOwn = currentTarget.contains(target as Node) && getSelection()?.isCollapsed !== false;
    // A button there may have led elsewhere, such as to a question.
    if (isOwn && document.activeElement?.contains(currentTarget)) focusField.current?.();
  };

  const remove = (id: string) => {
    tellChange(form.current);
    store.remove(id);
  };
  const scope: PromptInputScope = {
    ...store,
    pending,
    remove,
    addFiles,
    focusField,
    isAnswer: Boolean(question) && answers === question?.id,
    takesFolders,
    sendWithFiles:
      store.files.length > 0
        ? (words) => {
            fromElsewhere.current = words;
            form.current?.requestSubmit();
          }
        : undefined,
    chooseFiles: () => chooser.current?.click(),
  };
  return (
    <Scope value={scope}>
      <input
        ref={chooser}
        type="file"
        hidden
        accept={accept}
        multiple={multiple}
        aria-label="Attach files"
        onChange={({ currentTarget }) => {
          addFiles([...(currentTarget.files ?? [])]);
          if (!syncHiddenInput) currentTarget.value = '';
        }}
      />
      <form
        ref={form}
        onSubmit={submit}
        onKeyDown={passOn}
        onClick={goToField}
        onCompositionStart={() => setComposing(true)}
        onCompositionEnd={() => setComposing(false)}
        {...rest}
      >
        {children}
      </form>
    </Scope>
  );
}

/** As with a changed text, what was said about the prompt before may not hold any more. */
const tellChange = (form: HTMLFormElement | null) =>
  form?.dispatchEvent(new Event('input', { bubbles: true }));

/** Only drags that carry files concern a prompt. */
function useFileDrop(
  anywhere: boolean,
  form: RefObject<HTMLFormElement | null>,
  take: (files: readonly File[], folders: readonly File[]) => void,
): void {
  const drop = useEffectEvent(take);
  useEffect(() => {
    const target: Document | HTMLFormElement | null = anywhere ? document : form.current;
    const carriesFiles = (event: Event) =>
      (event as globalThis.DragEvent).dataTransfer?.types.includes('Files') ?? false;
    const onDragOver = (event: Event) => carriesFiles(event) && event.preventDefault();
    const onDrop = (event: Event) => {
      if (event.defaultPrevented || !carriesFiles(event)) return;
      event.preventDefault();
      // Behind a dialog nobody would see them arrive.
      if (form.current?.closest('[aria-hidden="true"]')) return;
      const { files, folders } = splitDropped((event as unknown as DragEvent).dataTransfer);
      drop(files, folders);
    };
    target?.addEventListener('dragover', onDragOver);
    target?.addEventListener('drop', onDrop);
    return () => {
      target?.removeEventListener('dragover', onDragOver);
      target?.removeEventListener('drop', onDrop);
    };
  }, [anywhere, form]);
}

/** Sends the prompt; while an answer is being written, it stops that instead. */
export function PromptInputSubmit({
  status = 'ready',
  sendLabel = 'Submit',
  onStop,
  ...rest
}: Omit<ComponentProps<'button'>, 'aria-label'> & {
  sendLabel?: string;
  status?: 'ready' | 'submitted' | 'streaming' | 'error';
  onStop?: () => void;
}) {
  const stops = onStop !== undefined && (status === 'submitted' || status === 'streaming');
  const label = stops ? 'Stop' : sendLabel;
  return (
    <IconButton
      size="sm"
      variant="default"
      className={cn('rounded-full', stops && 'bg-foreground text-background hover:bg-foreground/85')}
      type={stops ? 'button' : 'submit'}
      label={label}
      // The second half of a double click was meant for sending.
      onClick={stops ? ({ detail }) => detail < 2 && onStop() : undefined}
      {...rest}
    >
      {stops ? <Square aria-hidden="true" className="size-3 fill-current" /> : <ArrowUp aria-hidden="true" />}
    </IconButton>
  );
}
