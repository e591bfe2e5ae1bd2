'use client';

import { useEffect, useRef, useState } from 'react';
import { toast } from 'sonner';
import { to } from '@/common/daemon/routes';
import type { DesignPage } from '@/common/design/design-records';
import { MOST_PICTURE_BYTES, PICTURE_TOO_LARGE } from '@/common/design/picture-limit';
import { GeneratedImages } from '@/common/records/generated-images';
import { messageOf } from '@/common/text/error-message.pure';
import { fileAsDataUrl } from '@/src/components/common/file-upload';
import { useBusy, useIsHere } from '@/src/components/kit';
import { useTaskActions } from '@/src/components/tasks/use-task-actions';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';
import type { SelectedElement } from './page-edits.pure';
import type { PictureTools } from './picture-section';
import { describeSelection } from './style-fields.pure';

/** Puts pictures beside the page that shows them, and asks the team for those that need a place of their own. */
export function usePictureTools(
  projectId: string,
  page: DesignPage | undefined,
  selection: SelectedElement | null,
  pageUrl: string | undefined,
): PictureTools {
  const call = useQuarnAction();
  const { createTask } = useTaskActions();
  /** It is told where it happened, and not of the next element. */
  const [failed, setFailed] = useState<{ key: string | undefined; reason: string } | null>(null);
  const node = selection?.node;
  const key = selection?.key;
  const isHere = useIsHere();
  /** Of the element whose panel is in sight. */
  const inSight = useRef(key);
  // Having no dependency list, this runs after every render, so work that is still going can read
  // here which element is selected by then.
  useEffect(() => {
    inSight.current = key;
  });
  /** What it throws is told in the panel, or in a notice to whoever has gone on. */
  const [busy, run] = useBusy((work: () => Promise<string | null>) => {
    setFailed(null);
    // The `key` used below is the one from the render in which the work began. If it began on
    // element A and B is selected when it fails, `inSight.current` is B, so the reason goes to a
    // notice and B's panel stays clear.
    return work().catch((thrown) => {
      const reason = messageOf(thrown) || 'That didn’t work. Try again.';
      if (isHere() && inSight.current === key) setFailed({ key, reason });
      else toast.error(page?.title ?? 'Design', { description: reason });
      // A failure ends as null, just as a cancelled choice of file does; only `error` or the
      // notice tells them apart.
      return null;
    });
  });
  /** Its element can only be changed while the board shows it. */
  const handOver = (address: string, where: string) => {
    // The address is returned either way, but once the panel is gone nobody may be there to use
    // it, so the notice spells it out for 20 seconds.
    if (!isHere()) {
      toast.success(`The picture for “${page?.title}” is ready. ${where} ${address}`, { duration: 20_000 });
    }
    return address;
  };
  const keep = async (picture: File) => {
    if (!page) throw new Error('Select something on a page first.');
    // Checked before the file is read, so one that is too large is neither encoded nor sent. A
    // picture of exactly the limit passes.
    if (picture.size > MOST_PICTURE_BYTES) throw new Error(PICTURE_TOO_LARGE);
    const dataBase64 = await fileAsDataUrl(picture);
    const body = { projectId, file: page.file, name: picture.name, dataBase64 };
    const answer = await call({ path: '/design-pages/asset', method: 'POST', body });
    if (!answer.ok) throw new Error(answer.error.message || 'That picture could not be stored.');
    return handOver(answer.data.href, 'Beside the page, it is');
  };
  // A failure stays in the state under its element's key: selecting another element hides it,
  // coming back shows it again, and the next run clears it.
  return {
    busy,
    error: failed?.key === key ? (failed?.reason ?? null) : null,
    choose: () =>
      run(async () => {
        // Null from a cancelled choice skips `keep`, so nothing is stored and no error appears.
        const file = await pickFile();
        return file && keep(file);
      }),
    generate: (prompt) =>
      run(async () => {
        const path = to('/projects/:projectId/images/generate', { projectId });
        const answer = await call({
          reads: GeneratedImages,
          path,
          method: 'POST',
          body: { prompt, inline: true },
        });
        if (!answer.ok) throw new Error(answer.error.message || "Couldn't generate that image.");
        const [image] = answer.data.images;
        // Without an image, whatever the model wrote instead becomes the reason.
        if (!image) throw new Error(answer.data.texts.join(' ') || 'The model returned no image.');
        // Beside its page it travels along, and needs no network.
        const picture = await fetch(image.publicUrl)
          .then((reply) => (reply.ok ? reply.blob() : null))
          .catch(() => null);
        // A failed download or a refusing reply gives null, and the image is then handed over at
        // its public address instead of being lost. An error from `keep` has no such way out and
        // is told as a failure.
        return picture
          ? keep(new File([picture], image.filename, { type: picture.type }))
          : handOver(image.publicUrl, 'It lies at');
      }),
    requestNew: (ask) =>
      run(async () => {
        if (!page || !node) throw new Error('Select something on a page first.');
        const summary = [
          `${ask}, in ${page.file}.`,
          '',
          `The element the owner had selected: ${describeSelection(node)}.`,
          '',
          'Edit that file directly. The Design tab can already swap a picture',
          ' that exists, so what is being asked for here is a NEW element.',
          'Generate the picture with "brimlet image generate", or put a file in',
          " the page's assets/ folder beside it — do not leave an empty <img>",
          ' and do not use an emoji as the picture.',
        ].join('\n');
        const task = { title: `${ask} on ${page.title}`, summary };
        const answer = await createTask({ ...task, role: 'designer', category: 'design' });
        if (!answer.ok) throw new Error(answer.error.message || 'That request could not be filed.');
        // Unlike the other two actions, this resolves to a sentence for the reader, not to a
        // picture's address.
        return 'Filed for the Designer. It is on the board, waiting for you to approve it.';
      }),
    // For a page at /pages/home.html, "assets/a.png" becomes /pages/assets/a.png on the same host.
    // Without a page address, or when parsing gives null, the picture's own text is returned.
    addressOf: (picture) => (pageUrl && URL.parse(picture, pageUrl)?.href) || picture,
  };
}

function pickFile(): Promise<File | null> {
  // Both events have to settle the promise: without `cancel`, closing the dialog would leave the
  // work pending for good.
  return new Promise((done) => {
    const input = document.createElement('input');
    input.type = 'file';
    input.accept = '.png,.jpg,.jpeg,.gif,.webp,.avif,.svg';
    input.addEventListener('change', () => done(input.files?.[0] ?? null));
    input.addEventListener('cancel', () => done(null));
    input.click();
  });
}
