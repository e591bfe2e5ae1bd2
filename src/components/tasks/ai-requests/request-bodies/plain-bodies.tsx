'use client';

import { Check, CircleCheck, Send, ShieldCheck, Upload, X } from 'lucide-react';
import { useRef, useState } from 'react';
import type { AiRequest } from '@/common/cards/ai-request';
import { isRecord } from '@/common/daemon/json.pure';
import { uploadFile } from '@/src/actions/storage';
import { readAsDataUrl } from '@/src/components/common/file-upload';
import { Button, Input, Spinner, Textarea } from '@/src/components/kit';
import { AnswerButton, ChoiceRow, Note, type Respond, useSending } from './body-parts';

/**
 * The respond given to a body takes the bare answer. The card adds the request's id and wraps the
 * answer in a response field.
 */
export interface BodyProps {
  request: AiRequest;
  respond: Respond;
}

/**
 * Both buttons share one useSending, so pressing either disables the other along with the message
 * field.
 */
export function ApprovalBody({ respond }: BodyProps) {
  const [note, setNote] = useState('');
  const { send, busy } = useSending(respond);
  // A blank note leaves the message key out altogether, since spreading an empty string adds
  // nothing. Approving with " ok " sends approved true and message "ok"; rejecting with only
  // spaces sends just approved false.
  const answer = (approved: boolean) => send({ approved, ...(note.trim() && { message: note.trim() }) });
  return (
    <>
      <Input
        aria-label="Message"
        placeholder="Optional message..."
        value={note}
        disabled={busy}
        onChange={({ target }) => setNote(target.value)}
      />
      <div className="flex gap-2">
        <AnswerButton
          look="success"
          icon={<ShieldCheck />}
          disabled={busy}
          loading={busy}
          onClick={() => answer(true)}
        >
          Approve
        </AnswerButton>
        <AnswerButton look="danger" disabled={busy} onClick={() => answer(false)}>
          Reject
        </AnswerButton>
      </div>
    </>
  );
}

export function InputBody({ respond }: BodyProps) {
  const [text, setText] = useState('');
  const { send, busy } = useSending(respond);
  // The trimmed text both unlocks the button and is what gets sent, so spaces alone cannot be
  // submitted. The field itself keeps the raw text, also after sending, and a failed answer can be
  // sent again without retyping.
  const value = text.trim();
  return (
    <>
      <Textarea
        rows={2}
        aria-label="Response"
        placeholder="Type your response..."
        value={text}
        disabled={busy}
        onChange={({ target }) => setText(target.value)}
      />
      <div className="flex justify-end">
        <AnswerButton
          icon={<Send />}
          disabled={busy || !value}
          loading={busy}
          onClick={() => send({ value })}
        >
          Submit
        </AnswerButton>
      </div>
    </>
  );
}

/** Local agents may give plain texts for options. */
const readOptions = (options: unknown) =>
  (Array.isArray(options) ? options : []).flatMap((option: unknown) => {
    // Turned into the same shape as the object form, so the rows need to handle one kind only.
    if (typeof option === 'string') return [{ label: option, description: undefined }];
    // An empty list makes flatMap drop the entry. From "Yes", an object labelled "No" and an
    // object whose label is the number 5, two options remain. If options is no array at all, there
    // are no rows and Confirm stays disabled.
    if (!isRecord(option) || typeof option.label !== 'string') return [];
    return [
      {
        label: option.label,
        description: typeof option.description === 'string' ? option.description : undefined,
      },
    ];
  });

/**
 * Returns a new array, because React skips the update when it gets the same one back. The order is
 * that of picking: toggling "a" in a, b leaves b, and toggling it again gives b, a. DecisionBody
 * uses this too.
 */
export const toggled = (picked: readonly string[], id: string) =>
  picked.includes(id) ? picked.filter((other) => other !== id) : [...picked, id];

/**
 * Selection goes by label, as these options have no id, so options that read alike are picked
 * together. Any number may be chosen, and Confirm needs at least one.
 */
export function ChoiceBody({ request, respond }: BodyProps) {
  const [selected, setSelected] = useState<readonly string[]>([]);
  const { send, busy } = useSending(respond);
  return (
    <>
      {readOptions(request.options).map(({ label, description }, index) => (
        <ChoiceRow
          // biome-ignore lint/suspicious/noArrayIndexKey: two options may read alike
          key={index}
          {...{ label, description }}
          picked={selected.includes(label)}
          disabled={busy}
          onClick={() => setSelected(toggled(selected, label))}
        />
      ))}
      <div className="flex justify-end">
        <AnswerButton
          icon={<Check />}
          disabled={busy || selected.length === 0}
          loading={busy}
          onClick={() => send({ selected })}
        >
          Confirm
        </AnswerButton>
      </div>
    </>
  );
}

/**
 * Answers in two stages: the file goes to storage first, then its URL is sent as the answer. The
 * uploading flag spans both, in place of useSending.
 */
export function FileUploadBody({ respond }: BodyProps) {
  const chooser = useRef<HTMLInputElement>(null);
  const [uploading, setUploading] = useState(false);
  // Name of the stored file. It is set as soon as storage returns a URL, before the answer is
  // delivered, and from then on it replaces the chooser.
  const [uploaded, setUploaded] = useState<string | null>(null);

  const upload = async (file: File | undefined) => {
    if (!file) return;
    setUploading(true);
    try {
      // Storage is given the bare content, so the prefix of the data URL is cut off:
      // "data:text/plain;base64,aGk=" becomes "aGk=". Base64 contains no comma, so the second part
      // is the whole content. A URL without a comma gives an empty string.
      const content = (await readAsDataUrl(file)).split(',')[1] ?? '';
      const names = { file_name: file.name, file_type: file.type };
      const { url } = await uploadFile({ file: content, ...names, prefix: 'ai-requests' });
      if (url) {
        setUploaded(file.name);
        await respond({ file_url: url, file_name: file.name });
      }
    } catch (error) {
      console.error('Failed to upload file:', file.name, error);
    }
    // Reached after a failure too, because the catch above does not throw again.
    setUploading(false);
  };
  if (uploaded) {
    return (
      <p className="flex items-center gap-2 text-success">
        <CircleCheck aria-hidden="true" className="size-4" />
        Uploaded: {uploaded}
      </p>
    );
  }
  return (
    <>
      <input
        ref={chooser}
        type="file"
        hidden
        onChange={({ target }) => {
          // The file must be taken before the input is cleared, as clearing empties its list. The
          // clearing lets the same file be picked again after a failure; without it the browser
          // would see no change and fire no event.
          void upload(target.files?.[0]);
          target.value = '';
        }}
      />
      <Button
        variant="outline"
        disabled={uploading}
        onClick={() => chooser.current?.click()}
        className="w-full border-dashed"
      >
        {uploading ? (
          <Spinner label="Uploading..." />
        ) : (
          <>
            <Upload aria-hidden="true" />
            Choose file to upload
          </>
        )}
      </Button>
    </>
  );
}

/**
 * Cancel is an answer as well: it sends confirmed false and does not withdraw the request.
 */
export function ConfirmationBody({ request, respond }: BodyProps) {
  const { send, busy } = useSending(respond);
  // Metadata has no fixed shape, so the context is shown only if it turns out to be text.
  const context = request.metadata?.context;
  return (
    <>
      {typeof context === 'string' ? <Note tone="plain">{context}</Note> : null}
      <div className="flex gap-2">
        <AnswerButton
          look="success"
          icon={<Check />}
          disabled={busy}
          loading={busy}
          onClick={() => send({ confirmed: true })}
        >
          Confirm
        </AnswerButton>
        <AnswerButton look="neutral" icon={<X />} disabled={busy} onClick={() => send({ confirmed: false })}>
          Cancel
        </AnswerButton>
      </div>
    </>
  );
}
