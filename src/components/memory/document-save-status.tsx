/*
 * Turns the saver's phase into a short note beside the document, which the status role lets screen
 * readers announce.
 */
import { Spinner } from '@/src/components/kit';
import type { DocumentSavePhase } from './document-saver';

export function DocumentSaveStatus({ status }: { status: DocumentSavePhase }) {
  // A document that was opened but not changed stays idle, so no “Saved” appears for it.
  if (status === 'idle') return null;
  return (
    <span role="status" className="shrink-0 text-faint text-xs">
      {status === 'saving' ? <Spinner label="Saving…" className="text-xs" /> : null}
      {status === 'saved' ? 'Saved' : null}
      {status === 'error' ? <span className="text-danger">Couldn’t save</span> : null}
    </span>
  );
}
