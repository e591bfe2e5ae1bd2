'use client';

import { ChevronLeft, ChevronRight, FileText, MessageSquareText, X } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useState } from 'react';
import { MAX_MENTION_NOTE } from '@/common/mentions/file-mentions.pure';
import { beginningOf } from '@/common/text/text-clamp.pure';
import { Picture } from '@/src/components/common/picture';
import { cn, Field, IconButton, Modal, Spinner, Textarea } from '@/src/components/kit';

/**
 * Which optional fields are set picks the look of a file in the strip: with `previewUrl` it is a
 * square thumbnail, with `pendingPreview` alone a pulsing square of the same size, and with
 * neither a chip with the file's name. `id` is the React key and also what the open dialog is
 * remembered by, so it has to be unique within a message and stay the same between renders.
 */
export interface AttachmentPreview {
  id: string;
  name: string;
  /** A picture to show; only for pictures. */
  previewUrl?: string;
  /** That picture is on its way. */
  pendingPreview?: boolean;
  /**
   * Swaps in or overlays a spinner only; a file can still be opened, noted and removed while this
   * is set.
   */
  uploading?: boolean;
  /** What the file is for, in the user's words. */
  note?: string;
}

/** The files of a message before it is sent. Pictures open large; a note says what a file is for. */
export function AttachmentPreviews({
  items: given,
  onRemove,
  onNoteChange,
  tone = 'light',
  className,
}: {
  items: readonly AttachmentPreview[];
  /**
   * Without it no remove buttons are drawn.
   */
  onRemove?: (id: string) => void;
  /**
   * Without it the dialog has no note field, and a file that has no picture can't be opened from
   * the strip, since there would be nothing to show or write. The caller owns the notes: the
   * changed text has to come back through `items` to appear in the field.
   */
  onNoteChange?: (id: string, note: string) => void;
  /** "light" keeps its own light colours whatever the theme is. */
  tone?: 'light' | 'surface';
  className?: string;
}) {
  // Held as an id and not as a position, so the dialog stays on its file when others are added or
  // removed before it.
  const [openId, setOpenId] = useState<string | null>(null);
  // No browser draws every picture: those of many phones are files like others here.
  const [unseen, setUnseen] = useState<readonly string[]>([]);
  // A picture that failed loses its `previewUrl` here, before anything below looks at it, so the
  // strip and the dialog agree to treat it as a plain file. Failures are remembered by address and
  // not by id: the same file with a new address gets another try.
  const items = given.map((item) =>
    item.previewUrl && unseen.includes(item.previewUrl) ? { ...item, previewUrl: undefined } : item,
  );
  // Gives -1 when nothing is open and also when the open file has been removed, so the dialog goes
  // away by itself without `openId` being reset.
  const open = items.findIndex(({ id }) => id === openId);
  // Has to stay below the `useState` calls, because React needs the same hooks in the same order
  // on each render, also when the list becomes empty.
  if (items.length === 0) return null;
  return (
    <div
      data-theme={tone === 'light' ? 'light' : undefined}
      className={cn('flex flex-wrap gap-2', className)}
    >
      {items.map((item) => (
        <Preview
          key={item.id}
          item={item}
          onRemove={onRemove && (() => onRemove(item.id))}
          onOpen={item.previewUrl || onNoteChange ? () => setOpenId(item.id) : undefined}
          onUnseen={(address) => setUnseen((known) => [...known, address])}
        />
      ))}
      {open >= 0 ? (
        <Lightbox
          items={items}
          index={open}
          onStep={(step) => setOpenId(items[(open + step + items.length) % items.length]!.id)}
          onNoteChange={onNoteChange}
          onClose={() => setOpenId(null)}
        />
      ) : null}
    </div>
  );
}

/**
 * Draws one file of the strip. It keeps no state: opening, removing and a failed picture are
 * reported upwards, and the parent answers with changed props. A failed picture thereby returns
 * here without `previewUrl` and ends up as a chip.
 */
function Preview({
  item: { name, previewUrl, pendingPreview, uploading, note },
  onRemove,
  onOpen,
  onUnseen,
}: {
  item: AttachmentPreview;
  onRemove?: () => void;
  onOpen?: () => void;
  /** Its picture can't be drawn. */
  onUnseen: (address: string) => void;
}) {
  // A note of nothing but spaces counts as none, so it adds neither a mark nor a dangling dash to
  // the title.
  const purpose = note?.trim();
  const title = purpose ? `${name} — ${purpose}` : name;
  // The placeholder takes the room of the later thumbnail, so the row doesn't jump when the
  // picture arrives. A picture that is already there wins over the pending flag.
  if (!previewUrl && pendingPreview) {
    return <div title={title} className="size-16 animate-pulse rounded-md bg-muted" />;
  }
  if (previewUrl) {
    return (
      <div title={title} className="group relative size-16">
        <button
          type="button"
          aria-label={`Open ${name}`}
          onClick={onOpen}
          className="bm-focus size-full overflow-hidden rounded-md border bg-raised"
        >
          <Picture
            src={previewUrl}
            alt=""
            onError={() => onUnseen(previewUrl)}
            className="size-full object-cover"
          />
        </button>
        {uploading ? (
          <span className="absolute inset-0 grid place-items-center rounded-md bg-black/45">
            <Spinner className="text-white" />
          </span>
        ) : null}
        {purpose ? <NoteMark className="absolute bottom-1 left-1 bg-raised shadow-sm" /> : null}
        {onRemove ? (
          <RemoveButton
            name={name}
            onClick={onRemove}
            className="absolute -top-1.5 -right-1.5 border bg-raised opacity-0 shadow-sm focus-visible:opacity-100 group-hover:opacity-100"
          />
        ) : null}
      </div>
    );
  }
  // The chip for files without a picture. Its name is a button only when there is something to
  // open, otherwise plain text, so the keyboard doesn't stop at a control that does nothing.
  return (
    <span
      title={title}
      className="inline-flex h-7 max-w-[220px] items-center gap-1.5 rounded-md border bg-muted pr-1 pl-2 text-foreground text-xs"
    >
      {uploading ? (
        <Spinner className="[&_svg]:size-3.5" />
      ) : (
        <FileText aria-hidden="true" className="size-3.5 shrink-0 text-link" />
      )}
      {onOpen ? (
        <button
          type="button"
          onClick={onOpen}
          className="bm-focus min-w-0 truncate rounded-sm hover:underline"
        >
          {name}
        </button>
      ) : (
        <span className="min-w-0 truncate">{name}</span>
      )}
      {purpose ? <NoteMark /> : null}
      {onRemove ? <RemoveButton name={name} onClick={onRemove} className="hover:bg-secondary" /> : null}
    </span>
  );
}

const NoteMark = ({ className }: { className?: string }) => (
  <span className={cn('grid size-4 shrink-0 place-items-center rounded-full text-link', className)}>
    <MessageSquareText aria-hidden="true" className="size-2.5" />
  </span>
);

/**
 * The label carries the file's name because the icon is hidden from screen readers, and several of
 * these buttons can stand side by side.
 */
function RemoveButton({
  name,
  onClick,
  className,
}: {
  name: string;
  onClick: () => void;
  className?: string;
}) {
  return (
    <button
      type="button"
      aria-label={`Remove ${name}`}
      onClick={onClick}
      className={cn(
        'bm-focus grid size-4.5 shrink-0 place-items-center rounded-full text-muted-foreground hover:text-foreground',
        className,
      )}
    >
      <X aria-hidden="true" className="size-3" />
    </button>
  );
}

/**
 * Shows one file large, with its note. The position belongs to the parent: the buttons and arrow
 * keys only ask for a step, and the parent answers with a new `index`.
 */
function Lightbox({
  items,
  index,
  onStep,
  onNoteChange,
  onClose,
}: {
  items: readonly AttachmentPreview[];
  /**
   * Must point at an existing item, as it is read without a check; the parent renders this dialog
   * only for 0 or more.
   */
  index: number;
  /**
   * The parent wraps around at both ends. With 3 files, a step of -1 from index 0 gives (0 - 1 +
   * 3) % 3 = 2, and a step of 1 from index 2 gives (2 + 1 + 3) % 3 = 0. Adding the length first
   * matters, since -1 % 3 stays -1 in JavaScript.
   */
  onStep: (step: 1 | -1) => void;
  onNoteChange?: (id: string, note: string) => void;
  onClose: () => void;
}) {
  const { id, name, previewUrl, note = '' } = items[index]!;
  const several = items.length > 1;
  // Sits on the wrapper around the dialog's content, so it hears keys that bubble up from the
  // buttons and the note field alike.
  const onKeyDown = (event: KeyboardEvent) => {
    const step = event.key === 'ArrowRight' ? 1 : event.key === 'ArrowLeft' ? -1 : null;
    // In a note that is written already, the keys move the caret.
    const isWriting = event.target instanceof HTMLTextAreaElement && event.target.value !== '';
    // An empty note has no text for the caret to move through, so there the arrows still step.
    // Leaving before `preventDefault` keeps the usual effect of the keys in the other cases.
    if (!step || !several || isWriting) return;
    event.preventDefault();
    onStep(step);
  };
  const stepper = (step: 1 | -1, label: string, icon: ReactNode) => (
    <IconButton size="xs" label={label} onClick={() => onStep(step)}>
      {icon}
    </IconButton>
  );
  return (
    <Modal
      title={<span className="block truncate">{name}</span>}
      keeps
      onClose={onClose}
      width={previewUrl ? 'wide' : 'normal'}
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: steps through the files from anywhere in the dialog */}
      <div onKeyDown={onKeyDown} className="space-y-3">
        {several ? (
          <div className="flex items-center justify-center gap-2 text-muted-foreground text-xs tabular-nums">
            {stepper(-1, 'Previous attachment', <ChevronLeft />)}
            {index + 1} of {items.length}
            {stepper(1, 'Next attachment', <ChevronRight />)}
          </div>
        ) : null}
        {previewUrl ? (
          <div className="grid max-h-[75vh] place-items-center overflow-hidden rounded-md bg-sunken">
            <Picture src={previewUrl} alt={name} className="max-h-[70vh] max-w-full object-contain" />
          </div>
        ) : null}
        {onNoteChange ? (
          <Field
            label="What is this file for?"
            hint="The agent is told this next to the file, so it knows why you sent it."
          >
            {(control) => (
              <Textarea
                {...control}
                rows={2}
                maxLength={MAX_MENTION_NOTE}
                value={note}
                placeholder="e.g. the error I get on checkout — the second one is what it should look like"
                onChange={({ target }) => onNoteChange(id, beginningOf(target.value, MAX_MENTION_NOTE))}
              />
            )}
          </Field>
        ) : null}
      </div>
    </Modal>
  );
}
