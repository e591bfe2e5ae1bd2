'use client';

import { ImageIcon, Upload } from 'lucide-react';
import { type DragEvent, useId, useRef, useState } from 'react';
import { to } from '@/common/daemon/routes';
import { SentFile } from '@/common/records/stored-object';
import { fileAsDataUrl } from '@/src/components/common/file-upload';
import { Picture } from '@/src/components/common/picture';
import { Button, cn, ErrorNote, Input, Spinner } from '@/src/components/kit';
import { useWrite } from '@/src/components/records/use-write';
import { WriteProblemNote } from '@/src/components/records/write-problem-note';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';

/**
 * Comes to 8,388,608 bytes. A file of exactly this size is accepted, since the check below refuses
 * what is larger.
 */
const MAX_BYTES = 8 * 1024 * 1024;
const KINDS = 'Please choose a JPEG, PNG, GIF, or WebP image.';
const APPROVAL = 'Approval requested to write to storage — approve the prompt, then upload again.';

/**
 * Lets the browser decode the picture without putting it on the page. A rejected `decode()` is
 * turned into false, so callers get an answer and need no catch.
 */
function canBeShown(address: string): Promise<boolean> {
  const picture = new Image();
  picture.src = address;
  return picture.decode().then(
    () => true,
    () => false,
  );
}

/** A picture by its address: uploaded to the project's storage, or named. */
export function ImageUploadField({
  projectId,
  value,
  onChange,
  onUploads,
  label,
  disabled = false,
  folder = 'images',
  shape = 'square',
  hint = 'Drag & drop or click. PNG, JPG, GIF, WebP. Max 8MB.',
}: {
  projectId: string;
  value: string;
  /**
   * Called with the stored address after an upload, with each keystroke in the address field, and
   * with an empty string on Remove. The value may therefore be half an address at times.
   */
  onChange: (address: string) => void;
  /** An upload began (1) or ended (-1): what is saved in between would lack the picture. */
  onUploads?: (change: 1 | -1) => void;
  /** Names the picture for people who listen to the page. */
  label?: string;
  disabled?: boolean;
  folder?: string;
  /**
   * `square` crops the picture to fill the preview; the other two fit all of it inside with some
   * padding, and `icon` also makes the preview smaller.
   */
  shape?: 'square' | 'contain' | 'icon';
  hint?: string;
}) {
  const call = useQuarnAction();
  const picker = useRef<HTMLInputElement>(null);
  const addressField = useId();
  const [typing, setTyping] = useState(false);
  const [over, setOver] = useState(false);
  // The address that failed to load, so that another value is tried afresh without resetting this.
  const [broken, setBroken] = useState('');
  // `write` wraps the upload itself; `refuse` is for files turned down before any of it starts.
  const { busy, problem, write, refuse } = useWrite(APPROVAL);
  const locked = busy || disabled;

  const upload = async (file: File | undefined) => {
    // There is no file when the picker is dismissed or when something other than a file is
    // dropped. The lock is checked here as well because drops arrive through their own handler,
    // not through the button's click.
    if (!file || locked) return;
    // The type comes from the browser and is a first, cheap check; whether the picture can really
    // be shown is found out below, once it is read.
    if (!file.type.startsWith('image/')) return refuse(KINDS);
    if (file.size > MAX_BYTES) return refuse('Image must be smaller than 8MB.');
    // Comes after both refusals, so a file that is turned down never touches the count. From here
    // on the 1 must be matched by the -1 below, or a form that waits for its uploads would wait
    // forever.
    onUploads?.(1);
    await write(async () => {
      // A read that fails becomes null and then an ordinary failed reply, so it is reported in the
      // same way as a refused request.
      const address = await fileAsDataUrl(file).catch(() => null);
      if (!address) return { ok: false, error: { message: 'Couldn’t read the selected file.' } };
      // Telephones take pictures that no browser shows.
      if (!(await canBeShown(address))) return { ok: false, error: { message: KINDS } };
      // The storage takes bare base64, so the head of the data URL is cut off at the first comma:
      // "data:image/png;base64,AAAA" becomes "AAAA".
      const dataBase64 = address.slice(address.indexOf(',') + 1);
      const sent = await call({
        reads: SentFile,
        path: to('/projects/:projectId/storage/upload', { projectId }),
        method: 'POST',
        // Another picture of the same name is shown elsewhere, and would be replaced.
        body: { filename: `${Date.now().toString(36)}-${file.name}`, folder, dataBase64 },
      });
      // The field takes the new address only when the upload succeeded; after a failure the
      // earlier picture stays.
      if (sent.ok) onChange(sent.data.url);
      return sent;
    }, 'Upload failed. Please try again.');
    // By now `onChange` has run for a successful upload, so a form that waits for the count to
    // drop already holds the address.
    onUploads?.(-1);
  };
  const drop = (event: DragEvent) => {
    // Without this the browser would open the dropped file in place of the page.
    event.preventDefault();
    setOver(false);
    // When several files are dropped, the first is taken and the others are ignored.
    void upload(event.dataTransfer.files[0]);
  };

  // What is no whole address yet would be looked for in this app.
  const isBroken = value !== '' && (broken === value || !URL.canParse(value));
  const small = shape === 'icon';
  const [action, Icon] = value ? ['Replace image', ImageIcon] : ['Upload image', Upload];
  return (
    <div className="min-w-0 space-y-1.5">
      <div className="flex items-stretch gap-3">
        <div
          className={cn(
            'relative grid shrink-0 place-items-center overflow-hidden rounded-md border bg-sunken text-faint',
            small ? 'size-12' : 'size-18',
          )}
        >
          {value && !isBroken ? (
            <Picture
              src={value}
              alt=""
              onError={() => setBroken(value)}
              className={cn(
                'size-full',
                shape === 'square' ? 'object-cover' : 'object-contain p-1.5',
                busy && 'opacity-30',
              )}
            />
          ) : busy ? null : (
            <ImageIcon aria-hidden="true" className="size-5" />
          )}
          {busy ? <Spinner className="absolute" /> : null}
        </div>
        <button
          type="button"
          aria-label={label ? `${label}: ${action}` : undefined}
          disabled={locked}
          onClick={() => picker.current?.click()}
          onDragOver={(event) => {
            // Cancelling this event is what makes the button a place to drop on; otherwise
            // `onDrop` wouldn't fire. It happens even while locked, and `upload` then ignores the
            // file.
            event.preventDefault();
            if (!locked) setOver(true);
          }}
          onDragLeave={() => setOver(false)}
          onDrop={drop}
          className={cn(
            'bm-focus flex min-w-0 flex-1 items-center gap-2.5 rounded-md border border-input border-dashed px-3 py-1.5 text-left transition-colors hover:bg-accent disabled:opacity-50',
            over && 'border-primary bg-primary-soft',
          )}
        >
          <Icon aria-hidden="true" className="size-4 shrink-0 text-muted-foreground" />
          <span className="min-w-0">
            <span className="block font-medium">{busy ? 'Uploading…' : action}</span>
            <span className="block text-faint text-xs">{hint}</span>
          </span>
        </button>
        <input
          ref={picker}
          type="file"
          hidden
          accept="image/jpeg,image/png,image/gif,image/webp"
          onChange={({ target }) => {
            // The file is handed over before the input is cleared. The `File` object stays
            // readable after that, so the reset doesn't disturb the running upload.
            void upload(target.files?.[0]);
            // The same file can be chosen again.
            target.value = '';
          }}
        />
      </div>
      <div className="flex gap-1">
        {value && !busy ? (
          <Button size="xs" variant="ghost" disabled={disabled} onClick={() => onChange('')}>
            Remove
          </Button>
        ) : null}
        <Button
          size="xs"
          variant="ghost"
          aria-expanded={typing}
          aria-controls={addressField}
          onClick={() => setTyping(!typing)}
        >
          {typing ? 'Hide URL' : 'Use a URL instead'}
        </Button>
      </div>
      {typing ? (
        <Input
          id={addressField}
          type="url"
          aria-label={label ? `${label} address` : 'Image address'}
          placeholder="https://example.com/image.png"
          disabled={locked}
          value={value}
          onChange={({ target }) => onChange(target.value)}
        />
      ) : null}
      {isBroken ? <ErrorNote compact reason="That image URL could not be loaded." /> : null}
      <WriteProblemNote problem={problem} />
    </div>
  );
}
