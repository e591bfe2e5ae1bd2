'use client';

import { Check, Copy } from 'lucide-react';
import { type ComponentProps, useEffect, useState } from 'react';
import { toast } from 'sonner';
import { Button } from './button';
import { speak } from './speak';

/** Puts a text on the clipboard and shows for a moment that it did. */
export function CopyButton({
  text,
  label = 'Copy',
  iconOnly = false,
  ...rest
}: Omit<ComponentProps<typeof Button>, 'children' | 'onClick'> & {
  /**
   * A function is called at the click, so a text that is costly or changes often is only built
   * when it is wanted.
   */
  text: string | (() => string);
  label?: string;
  iconOnly?: boolean;
}) {
  const [copied, setCopied] = useState(false);

  // Clicking again within the 1600 ms changes no state, so the time still runs from the first
  // click. The cleanup also stops the timer when the button goes away.
  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(false), 1600);
    return () => clearTimeout(timer);
  }, [copied]);

  // Success is shown only once the browser has written the text. A `text` function that throws
  // ends in the same message as a refused clipboard.
  const copy = async () => {
    try {
      await navigator.clipboard.writeText(typeof text === 'function' ? text() : text);
      setCopied(true);
      speak('Copied.');
    } catch {
      toast.error('Couldn’t copy. Select the text and copy it by hand.');
    }
  };

  const Icon = copied ? Check : Copy;
  return (
    <Button
      variant="ghost"
      size={iconOnly ? 'icon-xs' : 'xs'}
      onClick={copy}
      {...(iconOnly ? { 'aria-label': copied ? 'Copied' : label, title: label } : {})}
      {...rest}
    >
      <Icon aria-hidden="true" className={copied ? 'text-success' : undefined} />
      {iconOnly ? null : copied ? 'Copied' : label}
    </Button>
  );
}
