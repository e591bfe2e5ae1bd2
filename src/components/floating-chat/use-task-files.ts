'use client';

import { useEffect, useRef, useState } from 'react';
import { toast } from 'sonner';
import { messageOf } from '@/common/text/error-message.pure';
import { uploadImage } from '@/src/actions/storage';
import { useAuth } from '@/src/auth/auth-context';
import { type DraftFile, keepDraftFiles, readDraftFiles } from '@/src/components/common/draft-files';
import { fileAsDataUrl, leftInPlace } from '@/src/components/common/file-upload';

/** A file that goes with the next request. */
interface TaskFileUpload {
  /**
   * Made anew whenever a file enters the list, also for one that is read back from a draft.
   */
  id: string;
  type: string;
  /** Empty until the upload is done. */
  url: string;
  description: string;
  name: string;
  file: File;
  /**
   * An object URL, which holds on to memory until it is revoked: in `change` when the file leaves
   * the list, or on unmount.
   */
  previewUrl: string;
  isUploading: boolean;
}

export interface TaskFiles {
  files: readonly TaskFileUpload[];
  attach: (picked: readonly { file: File; description: string }[]) => Promise<void>;
  remove: (id: string) => void;
}

/**
 * A draft that already has a `url` counts as uploaded; one without starts out as uploading, and
 * `add` then sends it.
 */
const withPreview = ({ file, note = '', url = '' }: DraftFile): TaskFileUpload => ({
  id: crypto.randomUUID(),
  name: file.name,
  type: file.type,
  file,
  description: note,
  url,
  previewUrl: URL.createObjectURL(file),
  isUploading: !url,
});

/**
 * Uploads files while the request is still being written; those of one batch one after another. With a `place`, they are there
 * again when one comes back.
 */
export function useTaskFiles(organizationId: string | null, tag = 'task_file', place?: string): TaskFiles {
  const { user } = useAuth();
  const [files, setFiles] = useState<readonly TaskFileUpload[]>([]);
  // Uploads outlast the render they began in, where `files` would be out of date. They read the
  // list from here.
  const current = useRef(files);
  // Every change of the list goes through here, so that draft, previews, ref and state stay in
  // step. The ref is set at once, because the next change may come before a render.
  const change = (next: readonly TaskFileUpload[]) => {
    keepDraftFiles(
      place,
      next.map(({ file, description, url }) => ({ file, note: description, url })),
    );
    // Compared by id, as a finished upload puts a new object in the place of the old one and still
    // needs its preview.
    for (const { id, previewUrl } of current.current) {
      if (!next.some((file) => file.id === id)) URL.revokeObjectURL(previewUrl);
    }
    current.current = next;
    setFiles(next);
  };
  useEffect(
    () => () => {
      for (const { previewUrl } of current.current) URL.revokeObjectURL(previewUrl);
    },
    [],
  );

  // biome-ignore lint/correctness/useExhaustiveDependencies: only another place has other files
  useEffect(() => {
    // Set when the place changes or the component goes, so that drafts read too late are not
    // added.
    let gone = false;
    void readDraftFiles(place).then((kept) => {
      // Compares the File objects themselves: one that is already in the list is not added twice.
      const fresh = kept.filter(({ file }) => !current.current.some((own) => own.file === file));
      if (!gone && fresh.length > 0) void add(fresh);
    });
    return () => {
      gone = true;
    };
  }, [place]);

  const remove = (id: string) => change(current.current.filter((file) => file.id !== id));

  const upload = async ({ id, file, name, type }: TaskFileUpload) => {
    try {
      // A file that can stay where it is brings its own `url`; then nothing is uploaded and no
      // success is announced.
      const here = await leftInPlace(file);
      const { url } =
        here ??
        (await uploadImage({
          file: (await fileAsDataUrl(file)).split(',')[1] ?? '',
          file_name: name,
          file_type: type,
          prefix: 'project-files',
          tags: [tag],
          organization_id: organizationId ?? undefined,
          uploaded_by_user_id: user?.id,
        }));
      if (!url) throw new Error('The cloud answered without an address.');
      // The file was removed while it was uploading; the result is dropped, so that it doesn't
      // come back.
      if (!current.current.some((other) => other.id === id)) return;
      change(
        current.current.map((other) => (other.id === id ? { ...other, url, isUploading: false } : other)),
      );
      if (!here) toast.success(`${name} uploaded successfully`);
    } catch (error) {
      console.error('Failed to upload file:', name, error);
      toast.error(`Failed to upload ${name}`, { description: messageOf(error) });
      // Left in the list, the file would stay `isUploading`, and useChatSend would refuse to send
      // for as long as it did.
      remove(id);
    }
  };

  const add = async (more: readonly DraftFile[]) => {
    const batch = more.map(withPreview);
    change([...current.current, ...batch]);
    for (const file of batch) {
      // Asked again for each file, since one may have been removed while those before it were
      // uploading. Drafts with a `url` are passed over.
      if (file.isUploading && current.current.some(({ id }) => id === file.id)) await upload(file);
    }
  };
  return {
    files,
    remove,
    attach: (picked) => add(picked.map(({ file, description }) => ({ file, note: description }))),
  };
}
