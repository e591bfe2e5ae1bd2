/*
 * Turns a status string into one small icon with a label for screen readers. Two spellings may
 * share an icon, as 'in_progress' and 'working' do. A status without a branch, such as 'queued',
 * falls through to the faint clock and reads as Waiting.
 */
import { CircleCheck, CircleSlash, CircleX, Clock, Hand, LoaderCircle } from 'lucide-react';

const LOOK = 'size-3.5 shrink-0';

/** `waiting` and `working` are what goes on now, also after a task that ended long before. */
export function TaskStatusIcon({ status }: { status: string }) {
  if (status === 'completed') return <CircleCheck aria-label="Done" className={`${LOOK} text-success`} />;
  if (status === 'failed') return <CircleX aria-label="Failed" className={`${LOOK} text-danger`} />;
  if (status === 'cancelled') return <CircleSlash aria-label="Stopped" className={`${LOOK} text-faint`} />;
  if (status === 'waiting_human' || status === 'waiting')
    return <Hand aria-label="Waiting for you" className={`${LOOK} text-warning`} />;
  if (status === 'in_progress' || status === 'working') {
    return <LoaderCircle aria-label="Working" className={`${LOOK} animate-spin text-link`} />;
  }
  return <Clock aria-label="Waiting" className={`${LOOK} text-faint`} />;
}
