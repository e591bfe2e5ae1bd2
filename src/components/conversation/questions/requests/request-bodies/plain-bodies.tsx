'use client';

import { Check, CircleCheck, Send, ShieldCheck, Upload, X } from 'lucide-react';
import { type KeyboardEvent, useRef, useState } from 'react';
import { isLocalAskId } from '@/common/cards/ai-request';
import { fileAddressOf } from '@/common/files/path-text.pure';
import type { AiRequest } from '@/common/records/ai-request';
import { uploadFile } from '@/src/actions/storage';
import { fileAsDataUrl, pathOnThisComputer } from '@/src/components/common/file-upload';
import { GenUIActions, useCardEntry, useCardState } from '@/src/components/conversation/cards/card-kit';
import type { RequestReply } from '@/src/components/conversation/questions/requests/reply';
import { choicesOf } from '@/src/components/conversation/questions/requests/request-options.pure';
import { Button, ErrorNote, Input, Textarea, useBusy } from '@/src/components/kit';
import { AnswerButton, ChoiceRow, Note, toggled } from './body-parts';

/**
 * The plain bodies read options and metadata from the raw request themselves, and so have to check
 * what they find there.
 */
export interface BodyProps {
  request: AiRequest;
  reply: RequestReply;
}

export function ApprovalBody({ reply }: BodyProps) {
  const [note, setNote] = useCardEntry('note', '');
  const message = note.trim();
  // The message key is left out when nothing but blanks was written. The note " Too dear " with
  // Reject gives approved false and message "Too dear"; a blank note gives approved alone.
  const answer = (approved: boolean) => ({ approved, ...(message && { message }) });
  return (
    <>
      <Input
        aria-label="Message"
        placeholder="Optional message..."
        value={note}
        disabled={reply.pressed !== null}
        onChange={({ target }) => setNote(target.value)}
      />
      <GenUIActions>
        <AnswerButton reply={reply} answer={answer(true)} name="yes" icon={<ShieldCheck />}>
          Approve
        </AnswerButton>
        <AnswerButton
          reply={reply}
          answer={answer(false)}
          name="no"
          variant="outline"
          className="text-danger hover:text-danger"
        >
          Reject
        </AnswerButton>
      </GenUIActions>
    </>
  );
}

export function InputBody({ reply }: BodyProps) {
  const [text, setText] = useCardEntry('text', '');
  const answer = { value: text.trim() };
  const onKeyDown = (event: KeyboardEvent) => {
    // Shift+Enter keeps its line break. During composition, Enter confirms the characters of an
    // input method and must not send half a word.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
    // Comes before the check for text, so that Enter in a blank field doesn't add an empty line
    // either.
    event.preventDefault();
    // Uses the name of the Submit button, which therefore shows the loading state for the keyboard
    // as well.
    if (answer.value) void reply.send(answer, 'submit');
  };
  return (
    <>
      <Textarea
        rows={2}
        aria-label="Response"
        placeholder="Type your response..."
        value={text}
        disabled={reply.pressed !== null}
        onChange={({ target }) => setText(target.value)}
        onKeyDown={onKeyDown}
      />
      <GenUIActions>
        <AnswerButton reply={reply} answer={answer} name="submit" icon={<Send />} disabled={!answer.value}>
          Submit
        </AnswerButton>
      </GenUIActions>
    </>
  );
}

export function ChoiceBody({ request, reply }: BodyProps) {
  // Labels stand for the choices here, both in the ticks and in the answer, whereas DecisionBody
  // uses ids. They are sent in the order of picking.
  const [selected, setSelected] = useCardEntry<readonly string[]>('selected', []);
  return (
    <>
      <div className="grid gap-1.5">
        {choicesOf(request.options).map(({ at, label, description }) => (
          <ChoiceRow
            key={at}
            label={label}
            description={description}
            checked={selected.includes(label)}
            disabled={reply.pressed !== null}
            onChange={() => setSelected(toggled(selected, label))}
          />
        ))}
      </div>
      <GenUIActions>
        <AnswerButton
          reply={reply}
          answer={{ selected }}
          name="confirm"
          icon={<Check />}
          disabled={selected.length === 0}
        >
          Confirm
        </AnswerButton>
      </GenUIActions>
    </>
  );
}

/**
 * This is the answer in the form in which it is sent, kept in state as well so that it can be sent
 * a second time.
 */
type GivenFile = {
  file_url: string;
  file_name: string;
  /** For agents of this computer. */
  file_path?: string;
};

/** An agent of this computer opens a file where it lies: nothing of it has to leave, and it may be of any size. */
async function give(file: File, requestId: string): Promise<GivenFile> {
  // A local request whose file yields no path goes on to the store below, like a request from
  // elsewhere.
  const path = isLocalAskId(requestId) ? await pathOnThisComputer(file) : undefined;
  if (path) return { file_url: fileAddressOf(path), file_name: file.name, file_path: path };
  // The store gets the bare payload: "data:text/plain;base64,eA==" becomes "eA==". Base64 has no
  // comma of its own, so the second part is all of it.
  const content = (await fileAsDataUrl(file)).split(',')[1] ?? '';
  const { url } = await uploadFile({
    file: content,
    file_name: file.name,
    file_type: file.type,
    prefix: 'ai-requests',
  });
  // Caught in FileUploadBody, which then asks for the file again instead of sending an answer
  // without an address.
  if (!url) throw new Error('The store gave it no address.');
  return { file_url: url, file_name: file.name };
}

export function FileUploadBody({ request, reply }: BodyProps) {
  const chooser = useRef<HTMLInputElement>(null);
  const [failed, setFailed] = useState(false);
  // Storing and sending are separate steps. Once this is set, a failed send can be repeated
  // without another upload.
  const [stored, setStored] = useCardState<GivenFile | null>('stored', null);

  const [uploading, upload] = useBusy(async (file: File | undefined) => {
    // The chooser may hand over no file; an earlier error message then stays.
    if (!file) return;
    setFailed(false);
    try {
      const answer = await give(file, request.id);
      setStored(answer);
      // Isn't awaited, so the upload counts as finished here. A failed delivery comes back from
      // send as false and not as an exception, which leaves the catch below to failures of give.
      void reply.send(answer, 'file');
    } catch (error) {
      console.error('Failed to upload file:', file.name, error);
      setFailed(true);
    }
  });
  // From here on the chooser is gone. Send again shows only while nothing is pressed: hidden
  // during a delivery, back after a failure.
  if (stored) {
    return (
      <div className="flex items-center gap-2">
        <CircleCheck aria-hidden="true" className="size-4 shrink-0 text-success" />
        <span className="min-w-0">Uploaded: {stored.file_name}</span>
        {reply.pressed === null ? (
          <AnswerButton reply={reply} answer={stored} name="file" variant="outline">
            Send again
          </AnswerButton>
        ) : null}
      </div>
    );
  }
  return (
    <>
      <input
        ref={chooser}
        type="file"
        hidden
        onChange={({ target }) => {
          void upload(target.files?.[0]);
          // Without this, choosing the same file again after a failure would fire no change event.
          // It has to follow the line above, since clearing the value also empties the list of
          // files.
          target.value = '';
        }}
      />
      <Button
        variant="outline"
        onClick={() => chooser.current?.click()}
        loading={uploading}
        icon={<Upload aria-hidden="true" />}
        className="w-full border-dashed"
      >
        {uploading ? 'Uploading...' : 'Choose file to upload'}
      </Button>
      {failed ? <ErrorNote reason="The file couldn’t be uploaded. Choose it again." /> : null}
    </>
  );
}

export function ConfirmationBody({ request, reply }: BodyProps) {
  // Shown only if it is a string, because metadata may hold anything or be absent.
  const context = request.metadata?.context;
  // Cancel is an answer too: it sends confirmed false and settles the request, just as Confirm
  // does.
  return (
    <>
      {typeof context === 'string' ? <Note tone="plain">{context}</Note> : null}
      <GenUIActions>
        <AnswerButton reply={reply} answer={{ confirmed: true }} name="yes" icon={<Check />}>
          Confirm
        </AnswerButton>
        <AnswerButton reply={reply} answer={{ confirmed: false }} name="no" icon={<X />} variant="secondary">
          Cancel
        </AnswerButton>
      </GenUIActions>
    </>
  );
}
