import { toast } from 'sonner';
import type { AttachmentRow } from '@/common/tasks/work-items.pure';
import { formatUploadSize } from '@/common/text/byte-size.pure';
import { openLocalArtifact } from '@/src/components/files/local-artifacts';
import { ErrorNote } from '@/src/components/kit';
import { SubtaskBrief } from '@/src/components/tasks/subtask-brief';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';

/** What is attached to a card. `path` is the card's route. */
export function CardFiles({ path }: { path: string }) {
  const { data, error, reload } = useQuarnFetch<AttachmentRow[]>(`${path}/attachments`);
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
    const { fileName: name, storagePath: url } = data![index]!;
    const answer = await openLocalArtifact({ type: 'other', name, url });
    if (!answer.success) toast.error(answer.error);
  };
  return <SubtaskBrief title="Attached files" items={items} onOpen={(_, index) => void open(index)} />;
}
