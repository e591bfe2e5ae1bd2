'use client';

import { useMemo, useState } from 'react';
import type { DesignPage, SavedAsset } from '@/common/design/design-records';
import type { InspectedNode } from '@/common/design/frame-messages';
import { MOST_PICTURE_BYTES, PICTURE_TOO_LARGE } from '@/common/design/picture-limit';
import { GeneratedImages } from '@/common/records/generated-images';
import { useTaskActions } from '@/src/components/tasks/use-task-actions';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';
import type { PictureTools } from './picture-section';
import { describeSelection } from './style-fields.pure';

/** Puts pictures beside the page that shows them, and asks the team for those that need a place of their own. */
export function usePictureTools(
  projectId: string,
  page: DesignPage | undefined,
  node: InspectedNode | null,
  pageUrl: string | undefined,
): PictureTools {
  const call = useQuarnAction();
  const { createTask } = useTaskActions();
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  return useMemo(() => {
    /** Runs one thing at a time; what it throws is told in the panel. */
    const run = async (work: () => Promise<string | null>) => {
      setBusy(true);
      setError(null);
      try {
        return await work();
      } catch (thrown) {
        setError((thrown as Error).message || 'That didn’t work. Try again.');
        return null;
      } finally {
        setBusy(false);
      }
    };
    const keep = async (picture: Blob, name: string) => {
      if (!page) throw new Error('Select something on a page first.');
      if (picture.size > MOST_PICTURE_BYTES) throw new Error(PICTURE_TOO_LARGE);
      const dataBase64 = await readAsData(picture);
      const body = { projectId, file: page.file, name, dataBase64 };
      const answer = await call<SavedAsset>({ path: '/design-pages/asset', method: 'POST', body });
      if (!answer.ok) throw new Error(answer.error.message || 'That picture could not be stored.');
      return answer.data.href;
    };
    return {
      busy,
      error,
      choose: () =>
        run(async () => {
          const file = await pickFile();
          return file && keep(file, file.name);
        }),
      generate: (prompt) =>
        run(async () => {
          const path = `/projects/${encodeURIComponent(projectId)}/images/generate`;
          const answer = await call({
            reads: GeneratedImages,
            path,
            method: 'POST',
            body: { prompt },
          });
          if (!answer.ok) throw new Error(answer.error.message || "Couldn't generate that image.");
          const [image] = answer.data.images;
          if (!image) throw new Error(answer.data.texts.join(' ') || 'The model returned no image.');
          // Beside its page it travels along, and needs no network. Some hosts let no page read it.
          const picture = await fetch(image.publicUrl)
            .then((reply) => (reply.ok ? reply.blob() : null))
            .catch(() => null);
          return picture ? keep(picture, image.filename) : image.publicUrl;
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
          return 'Filed for the Designer. It is on the board, waiting for you to approve it.';
        }),
      addressOf: (picture) => (pageUrl && URL.parse(picture, pageUrl)?.href) || picture,
    };
  }, [busy, error, call, createTask, projectId, page, node, pageUrl]);
}

function readAsData(picture: Blob): Promise<string> {
  return new Promise((done, fail) => {
    const reader = new FileReader();
    reader.onload = () => done(String(reader.result));
    reader.onerror = () => fail(new Error('That file could not be read.'));
    reader.readAsDataURL(picture);
  });
}

function pickFile(): Promise<File | null> {
  return new Promise((done) => {
    const input = document.createElement('input');
    input.type = 'file';
    input.accept = '.png,.jpg,.jpeg,.gif,.webp,.avif,.svg';
    input.addEventListener('change', () => done(input.files?.[0] ?? null));
    input.addEventListener('cancel', () => done(null));
    input.click();
  });
}
