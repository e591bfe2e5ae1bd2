'use client';

import { useEffect, useRef, useState } from 'react';
import { toast } from 'sonner';
import { messageOf } from '@/common/text/error-message.pure';
import { uploadImage } from '@/src/actions/storage';
import { useAuth } from '@/src/auth/auth-context';
import { fileAsDataUrl } from '@/src/components/common/file-upload';

/** A file that goes with the next request. */
interface TaskFileUpload {
  id: string;
  type: string;
  /** Empty until the upload is done. */
  url: string;
  description: string;
  name: string;
  file: File;
  previewUrl: string;
  isUploading: boolean;
}

export interface TaskFiles {
  files: readonly TaskFileUpload[];
  attach: (picked: readonly { file: File; description: string }[]) => Promise<void>;
  remove: (id: string) => void;
}

/** Uploads files while the request is still being written; those of one batch one after another. */
export function useTaskFiles(organizationId: string | null, tag = 'task_file'): TaskFiles {
  const { user } = useAuth();
  const [files, setFiles] = useState<readonly TaskFileUpload[]>([]);
  const current = useRef(files);
  const change = (next: readonly TaskFileUpload[]) => {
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

  const remove = (id: string) => change(current.current.filter((file) => file.id !== id));

  const upload = async ({ id, file, name, type }: TaskFileUpload) => {
    try {
      const { url } = await uploadImage({
        file: (await fileAsDataUrl(file)).split(',')[1] ?? '',
        file_name: name,
        file_type: type,
        prefix: 'project-files',
        tags: [tag],
        organization_id: organizationId ?? undefined,
        uploaded_by_user_id: user?.id,
      });
      if (!url) throw new Error('The cloud answered without an address.');
      if (!current.current.some((other) => other.id === id)) return;
      change(
        current.current.map((other) => (other.id === id ? { ...other, url, isUploading: false } : other)),
      );
      toast.success(`${name} uploaded successfully`);
    } catch (error) {
      console.error('Failed to upload file:', name, error);
      toast.error(`Failed to upload ${name}`, { description: messageOf(error) });
      remove(id);
    }
  };

  return {
    files,
    remove,
    async attach(picked) {
      const batch = picked.map(
        ({ file, description }): TaskFileUpload => ({
          id: crypto.randomUUID(),
          name: file.name,
          type: file.type,
          file,
          description,
          url: '',
          previewUrl: URL.createObjectURL(file),
          isUploading: true,
        }),
      );
      change([...current.current, ...batch]);
      for (const file of batch) {
        if (current.current.some(({ id }) => id === file.id)) await upload(file);
      }
    },
  };
}
