/*
 * Draws one notice with its title, an optional body and two buttons, and keeps neither state nor a
 * timer. Both buttons only call back, so the page that shows the card decides where a review leads
 * and when the window goes. Long text is cut, the title after two lines and the body after three,
 * which bounds the card's height.
 */
import { ArrowRight, X } from 'lucide-react';
import { IconButton } from '@/src/components/kit';
import { BrimletMark } from '@/src/components/kit/brand';
import { Button } from '@/src/components/kit/button';

/** Says that the team has something for the owner, while another application has the focus. */
export function DeckNotificationCard({
  title,
  body,
  projectName,
  onReview,
  onDismiss,
}: {
  title: string;
  body?: string | null;
  /**
   * The deck page passes null for a notice of another project than the open one; the card then
   * says 'Team update'.
   */
  projectName?: string | null;
  onReview: () => void;
  onDismiss: () => void;
}) {
  return (
    <div role="status" aria-label="Brimlet notification" className="flex gap-3 p-4">
      <BrimletMark size={32} className="shrink-0" />
      <div className="min-w-0 flex-1">
        <p className="truncate text-faint text-xs">
          <span className="font-medium">Brimlet Code</span> {projectName || 'Team update'}
        </p>
        <h1 className="mt-0.5 line-clamp-2 font-semibold text-base">{title}</h1>
        {body ? <p className="mt-0.5 line-clamp-3 text-muted-foreground text-sm">{body}</p> : null}
        <Button size="xs" variant="secondary" className="mt-2.5" onClick={onReview}>
          Review update <ArrowRight aria-hidden="true" />
        </Button>
      </div>
      <IconButton size="xs" label="Dismiss notification" className="-mt-1 -mr-1" onClick={onDismiss}>
        <X aria-hidden="true" />
      </IconButton>
    </div>
  );
}
