'use client';

import { Sparkles } from 'lucide-react';
import { useState } from 'react';
import { to } from '@/common/daemon/routes';
import { type GeneratedImage, GeneratedImages } from '@/common/records/generated-images';
import { Button, ErrorNote, Field, Form, Modal, Textarea, useTry } from '@/src/components/kit';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';

/** The owner says what the app is; what a store wants of an icon is added to it. */
const iconPrompt = (idea: string, name: string) =>
  `A mobile app icon for "${name}": ${idea.trim() || name.trim() || 'a simple app'}. Square, centred, one clear symbol on a solid opaque background — no transparency, no text, no words, no letters, no rounded corners and no drop shadow (the phone adds those itself). Flat, high contrast, and still readable shrunk to the size of a fingernail.`;

/** Has an icon drawn from a few words. */
export function DrawIcon({
  projectId,
  name,
  onDrawn,
}: {
  projectId: string;
  name: string;
  /**
   * Gets a square PNG as a data URL. The dialog waits for its promise before it closes.
   */
  onDrawn: (dataUrl: string) => Promise<void>;
}) {
  const call = useQuarnAction();
  const [open, setOpen] = useState(false);
  // Lives outside the dialog, so the words are still there when it is closed and opened again.
  const [idea, setIdea] = useState('');
  // A returned text becomes the error in the dialog, and returning nothing means success. Each
  // early return skips `setOpen(false)`, so the dialog stays open with the words in it, ready for
  // another try.
  const [busy, draw, error] = useTry('App icon', async () => {
    const answer = await call({
      reads: GeneratedImages,
      path: to('/projects/:projectId/images/generate', { projectId }),
      method: 'POST',
      // Some hosts let no page read what lies there.
      body: { prompt: iconPrompt(idea, name), inline: true },
    });
    if (!answer.ok) return answer.error.message || 'The icon couldn’t be drawn. Try again.';
    // Only the first picture is used. An answer can succeed without any; what came back as text is
    // then shown as the reason.
    const [image] = answer.data.images;
    if (!image) return answer.data.texts.join(' ') || 'No picture came back. Try other words.';
    // The order matters: the dialog closes only after the picture was fetched, squared and taken
    // over by the parent. If either step throws, it stays open.
    await onDrawn(await fetchPicture(image));
    setOpen(false);
  });
  return (
    <>
      <Button size="sm" variant="ghost" onClick={() => setOpen(true)}>
        <Sparkles aria-hidden="true" />
        Draw one…
      </Button>
      {open ? (
        <Modal
          title="Draw an icon"
          busy={busy}
          onClose={() => setOpen(false)}
          footer={
            <>
              <Button variant="ghost" disabled={busy} onClick={() => setOpen(false)}>
                Cancel
              </Button>
              <Button type="submit" form="draw-icon" loading={busy}>
                {busy ? 'Drawing…' : 'Draw it'}
              </Button>
            </>
          }
        >
          <Form id="draw-icon" onSubmit={draw}>
            <Field label="What should it show?" hint="Say what the app is about. One clear thing works best.">
              {(control) => (
                <Textarea
                  {...control}
                  placeholder="A slice of carrot cake"
                  value={idea}
                  onChange={(event) => setIdea(event.target.value)}
                />
              )}
            </Field>
          </Form>
          {error ? <ErrorNote className="mt-3" reason={error} /> : null}
        </Modal>
      ) : null}
    </>
  );
}

/** As wide and high as the stricter store wants it. */
const SIDE = 1024;

/** A model draws in whatever size it likes, often on nothing: its picture is laid on a square that both stores take. */
async function fetchPicture({ publicUrl }: GeneratedImage): Promise<string> {
  const reply = await fetch(publicUrl);
  // `fetch` doesn't reject on a status such as 404. Without this check an error page would go on
  // to be decoded as a picture.
  if (!reply.ok) throw new Error('The picture was drawn, but couldn’t be fetched. Try again.');
  const picture = await createImageBitmap(await reply.blob());
  const canvas = Object.assign(document.createElement('canvas'), { width: SIDE, height: SIDE });
  const pen = canvas.getContext('2d')!;
  // White has to be laid down before the picture. Transparent parts then come out white; filled
  // afterwards, it would cover everything.
  pen.fillStyle = '#fff';
  pen.fillRect(0, 0, SIDE, SIDE);
  // Cuts the largest centred square and scales it to `SIDE`. For 1536 × 1024 the side is 1024,
  // `left` is 256 and `top` is 0, so 256 pixels go on the left and on the right. For 512 × 768 it
  // is 512 with `top` at 128, and the square is enlarged twofold.
  const side = Math.min(picture.width, picture.height);
  const [left, top] = [(picture.width - side) / 2, (picture.height - side) / 2];
  pen.drawImage(picture, left, top, side, side, 0, 0, SIDE, SIDE);
  // Works for a picture from another host too, because its bytes were read with `fetch`. Drawn
  // from a cross-origin image element without CORS, it would taint the canvas, and this call would
  // throw.
  return canvas.toDataURL('image/png');
}
