import { createContext, type ReactNode, useContext } from 'react';
import { cn, Skeleton } from '@/src/components/kit';
import type { PreviewedFile, Reading } from './preview-content';

export interface PreviewProps {
  artifact: PreviewedFile;
  /** Only what shows at a glance, for a card that leads to the whole. */
  brief?: boolean;
  /** Somebody opened it. */
  asked?: boolean;
  /** Shows a film larger than where it plays. */
  onEnlarge?: () => void;
  className?: string;
}

/** Names a reading: the same file is read again only when more of it is wanted. */
export const readingKey = ({ artifact, brief, asked }: PreviewProps, more = '') =>
  [artifact.url, artifact.copy, brief, asked, more].join(' ');

export const PreviewNote = ({ className, children }: { className?: string; children: ReactNode }) => (
  <p
    className={cn(
      'grid size-full min-h-16 place-items-center text-balance px-6 py-3 text-center text-muted-foreground text-sm',
      className,
    )}
  >
    {children}
  </p>
);

/** What stands in place of a file that can't be shown, where a screen has something to add to the reason. */
export const InsteadOfPreview = createContext<((reason: string) => ReactNode) | null>(null);

export function Unshown({ reason }: { reason: string }) {
  const instead = useContext(InsteadOfPreview);
  return instead ? instead(reason) : <PreviewNote>{reason}</PreviewNote>;
}

/** What was read, as soon as it is there, or why it isn't. */
export function Read<T>({
  reading,
  children,
}: {
  reading: Reading<T | null>;
  children: (value: T) => ReactNode;
}) {
  if (reading.state === 'loading') return <Skeleton className="size-full min-h-16 rounded-none" />;
  if (reading.state === 'failed') return <Unshown reason={reading.reason} />;
  if (reading.value === null)
    return <PreviewNote>This is kept outside Brimlet. Open it to see it.</PreviewNote>;
  return children(reading.value);
}
