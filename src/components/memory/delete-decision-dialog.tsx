import { Button, Modal } from '@/src/components/kit';

/** Deleting is for what should never have been recorded. */
export const DeleteDecisionDialog = ({
  title,
  onRetire,
  onDelete,
  onClose,
}: {
  title: string;
  /** Keeps it on record as one that no longer holds. */
  onRetire: () => void;
  onDelete: () => void;
  onClose: () => void;
}) => (
  <Modal
    width="narrow"
    title={`Delete the decision “${title}”?`}
    description="Its record and file are removed. To retire a decision that was really made, mark it superseded instead."
    onClose={onClose}
    action={
      <>
        <Button size="sm" variant="outline" onClick={onRetire}>
          Mark superseded
        </Button>
        <Button size="sm" variant="destructive" onClick={onDelete}>
          Delete
        </Button>
      </>
    }
  />
);
