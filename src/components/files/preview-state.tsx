import { createContext, type ReactNode, useContext, useEffect, useState } from 'react';
import { subscribeLocalMedia } from '@/src/components/common/local-media';
import { Button, cn, Skeleton } from '@/src/components/kit';
import { localPathOf, mediaAddress, type PreviewedFile, type Reading, reasonOf } from './preview-content';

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

/**
 * Reads what a preview needs of its file, and again when the file was written anew: until that is there, the old look
 * stays. `more` names what else is read differently.
 */
export function usePreview<T>(
  { artifact: { url, copy }, brief, asked }: PreviewProps,
  read: () => Promise<T>,
  more?: string,
): Reading<T> {
  const [reading, setReading] = useState<Reading<T> & { of?: string }>({ state: 'loading' });
  const [written, setWritten] = useState(0);
  const key = [url, copy, brief, asked, more].join(' ');

  useEffect(() => {
    const own = localPathOf(url);
    if (own === null) return;
    return subscribeLocalMedia(own, () => setWritten((count) => count + 1));
  }, [url]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for what is read
  useEffect(() => {
    let overtaken = false;
    read().then(
      (value) => overtaken || setReading({ state: 'ready', value, of: key }),
      (error: unknown) => overtaken || setReading({ state: 'failed', reason: reasonOf(error), of: key }),
    );
    return () => {
      overtaken = true;
    };
  }, [key, written]);
  return reading.of === key ? reading : { state: 'loading' };
}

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

/** Shows a file after all that isn't read before somebody asks for it. */
export const AskForPreview = createContext<(() => void) | null>(null);

function Held() {
  const ask = useContext(AskForPreview);
  if (!ask) return <PreviewNote>Open this file to see it.</PreviewNote>;
  return (
    <div className="grid size-full min-h-16 place-items-center">
      <Button size="sm" variant="outline" onClick={ask}>
        Show this file
      </Button>
    </div>
  );
}

/** What was read, as soon as it is there, or why it isn't. */
export function PreviewRead<T>({
  reading,
  children,
}: {
  reading: Reading<T | null>;
  children: (value: T) => ReactNode;
}) {
  if (reading.state === 'loading') return <Skeleton className="size-full min-h-16 rounded-none" />;
  if (reading.state === 'failed') return <Unshown reason={reading.reason} />;
  if (reading.value === null) return <Held />;
  return children(reading.value);
}

/** What a browser shows or plays from its address. Not every format is known to it, and a file may be damaged. */
export function MediaRead({
  of,
  unshown,
  children,
}: {
  of: PreviewProps;
  /** Said where it can't. */
  unshown: string;
  children: (address: string, onError: () => void) => ReactNode;
}) {
  const { artifact, asked } = of;
  const reading = usePreview(of, () => mediaAddress(artifact, { asked }));
  const [broken, setBroken] = useState<string | null>(null);
  return (
    <PreviewRead reading={reading}>
      {(address) =>
        address === broken ? <Unshown reason={unshown} /> : children(address, () => setBroken(address))
      }
    </PreviewRead>
  );
}
