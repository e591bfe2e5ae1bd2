'use client';

import { Paperclip } from 'lucide-react';
import type { ReactNode } from 'react';
import { IconButton } from '@/src/components/kit';
import { PromptInputSubmit, usePromptInput } from './prompt-input';

/** The frame around a field and its toolbar, which glows while one writes in it. */
export const COMPOSER_BOX =
  'rounded-xl border border-input bg-raised shadow-sm transition-[border-color,box-shadow] focus-within:border-primary/60 focus-within:ring-3 focus-within:ring-primary/12';

/** For words beside an icon that says enough: in a narrow field, who answers needs their room. */
export const ROOMY_LABEL = '@max-[26rem]:sr-only';

/** Files on the left, whatever else belongs to the prompt beside them, and the way out on the right. */
export function ComposerToolbar({
  locked = false,
  running = false,
  sending = false,
  sendLabel,
  onStop,
  children,
}: {
  locked?: string | false;
  /** An agent answers; the button then stops it while the field is empty. */
  running?: boolean;
  /** What was written is on its way. */
  sending?: boolean;
  /** What its button is called. */
  sendLabel?: string;
  onStop?: () => unknown;
  children?: ReactNode;
}) {
  const { text, chooseFiles } = usePromptInput();
  const isBlank = text.trim() === '' || Boolean(locked);
  return (
    <div className="@container flex items-center gap-0.5 px-2 pt-1 pb-2">
      <IconButton size="tool" disabled={Boolean(locked)} onClick={chooseFiles} label="Attach a file">
        <Paperclip aria-hidden="true" />
      </IconButton>
      {children}
      <span className="flex-1" />
      {sending ? (
        <IconButton
          size="sm"
          variant="default"
          loading
          aria-busy
          label="Starting…"
          className="rounded-full"
        />
      ) : (
        <PromptInputSubmit
          sendLabel={sendLabel}
          status={running && isBlank ? 'streaming' : 'ready'}
          onStop={onStop && (() => void onStop())}
          disabled={isBlank && !(running && onStop)}
        />
      )}
    </div>
  );
}
