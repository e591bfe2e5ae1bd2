/*
 * Lists the files attached to a card and uploads more, whether picked with the button or dropped
 * on the section. Both ways lead to `attach`, which sends the files one after another and then
 * reads the list again, so what is shown comes from that reading and not from the upload replies.
 * A file that fails is named in a toast, and the rest are still sent.
 */
import { Paperclip } from 'lucide-react';
import { useRef } from 'react';
import { toast } from 'sonner';
import { to } from '@/common/daemon/routes';
import { MOST_ATTACHED_BYTES } from '@/common/files/upload-limit';
import { formatUploadSize } from '@/common/text/byte-size.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { fileAsDataUrl } from '@/src/components/common/file-upload';
import { openLocalArtifact } from '@/src/components/files/local-artifacts';
import { Button, ErrorNote, useBusy } from '@/src/components/kit';
import { SubtaskBrief } from '@/src/components/tasks/subtask-brief';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';

/** What is attached to a card, and where more is added. */
export function CardFiles(card: { projectId: string; cardId: string }) {
  const call = useQuarnAction();
  const path = to('/projects/:projectId/work-items/:cardId/attachments', card);
  const chooser = useRef<HTMLInputElement>(null);
  const { data, error, reload } = useQuarnFetch(path);
  /** Why it failed; null when it is there. */
  const send = async (file: File): Promise<string | null> => {
    if (file.size === 0) return 'It is empty.';
    // Keeps what follows the comma of the data URL: 'data:text/plain;base64,aGk=' gives 'aGk='.
    const dataBase64 = (await fileAsDataUrl(file, MOST_ATTACHED_BYTES)).split(',')[1] ?? '';
    const body = { fileName: file.name, mimeType: file.type, dataBase64 };
    const reply = await call({ path, method: 'POST', body });
    return reply.ok ? null : reply.error.message || 'Try again.';
  };
  const [busy, attach] = useBusy(async (files: readonly File[]) => {
    for (const file of files) {
      // `send` returns a refusal but can also throw, for instance while reading the file. Both
      // become a text here, so one bad file doesn't end the loop.
      const reason = await send(file).catch(messageOf);
      if (reason) toast.error(`“${file.name}” couldn’t be attached. ${reason}`);
    }
    reload();
  });
  // Only a first reading that fails takes the list's place; after a failed reload the files
  // already read stay.
  if (error && !data) {
    return (
      <ErrorNote
        className="mt-3"
        reason={`The attached files couldn’t be read. ${error.message}`}
        onRetry={reload}
      />
    );
  }
  const items = (data ?? []).map(({ fileName, storagePath, sizeBytes }) => ({
    type: 'file',
    value: storagePath,
    label: fileName,
    note: formatUploadSize(sizeBytes),
  }));
  const open = async (index: number) => {
    // `items` is mapped from `data` one to one and in order, so the index of an item finds its
    // record.
    const { fileName: name, storagePath: url } = data![index]!;
    const answer = await openLocalArtifact({ type: 'other', name, url });
    if (!answer.success) toast.error(answer.error);
  };
  return (
    <section
      aria-label="Attached files"
      onDragOver={(event) => event.dataTransfer.types.includes('Files') && event.preventDefault()}
      onDrop={(event) => {
        // Without this the browser would open the dropped file itself.
        event.preventDefault();
        void attach([...event.dataTransfer.files]);
      }}
    >
      <SubtaskBrief title="Attached files" items={items} onOpen={(_, index) => void open(index)} />
      <input
        ref={chooser}
        type="file"
        hidden
        multiple
        aria-label="Files to attach"
        onChange={({ currentTarget }) => {
          void attach([...(currentTarget.files ?? [])]);
          // Lets the same file be chosen again, which would otherwise fire no change event. The
          // files were copied into an array first, as this empties the input.
          currentTarget.value = '';
        }}
      />
      <Button
        variant="ghost"
        size="sm"
        className="mt-2 -ml-2"
        onClick={() => chooser.current?.click()}
        loading={busy}
        icon={<Paperclip aria-hidden="true" />}
      >
        Attach a file
      </Button>
    </section>
  );
}
