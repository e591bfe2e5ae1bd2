'use client';

import { useState } from 'react';
import { Button, Modal, Textarea } from '@/src/components/kit';

interface NextStep {
  onOpenChange: (open: boolean) => void;
  title: string;
  detail: string;
  /**
   * Gets trimmed text that is never empty. Its result is not awaited, and the dialog is already
   * closing by then.
   */
  onSend: (text: string) => unknown;
}

/** A suggestion of an agent on its way to become the person's next message. */
export const NextStepDialog = ({ open, ...step }: NextStep & { open: boolean }) =>
  open ? <EditedStep key={step.detail} {...step} /> : null;

/**
 * Mounted only while open and keyed by the detail, so the text starts from the suggestion each
 * time and edits are lost on closing.
 */
function EditedStep({ onOpenChange, title, detail, onSend }: NextStep) {
  const [text, setText] = useState(detail);

  const send = () => {
    const message = text.trim();
    // The button is disabled for blank text, but Enter calls send directly, so the check is needed
    // here as well.
    if (!message) return;
    onOpenChange(false);
    onSend(message);
  };
  return (
    <Modal
      title={title}
      description="This is what will be sent as your next message. Edit it if it is not quite what you meant."
      onClose={() => onOpenChange(false)}
      action={
        <Button size="sm" disabled={!text.trim()} onClick={send}>
          Send it
        </Button>
      }
    >
      <Textarea
        rows={4}
        aria-label="Your next message"
        value={text}
        onFocus={(event) => event.currentTarget.select()}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={(event) => {
          // Shift and Enter make a new line. While an input method is composing, Enter confirms
          // the characters and must not send.
          if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
          // Keeps Enter from also putting a line break into the field.
          event.preventDefault();
          send();
        }}
      />
    </Modal>
  );
}
