import { useEffect, useRef, useState } from 'react';
import type { PromptFile } from './prompt-files.pure';

/** By the file, so that one that waited with its draft isn't handed over again when its writer comes back. */
const handed = new WeakMap<File, Promise<PromptFile>>();

/**
 * Hands files over as soon as they are attached, so that a message with large ones leaves at once. A file that can't be
 * handed over is told of and taken out again.
 */
export function useEarlyFiles<A extends PromptFile & { file: File }, F extends PromptFile>(
  enabled: boolean,
  { files, remove }: { files: readonly A[]; remove: (id: string) => void },
  convert: (file: A) => Promise<F>,
  onFailed: (error: Error) => void,
) {
  const [pending, setPending] = useState<ReadonlySet<string>>(new Set());
  const attached = useRef(files);
  attached.current = files;

  // biome-ignore lint/correctness/useExhaustiveDependencies: only another file is something to do
  useEffect(() => {
    const fresh = enabled ? files.filter((own) => !handed.has(own.file)) : [];
    for (const file of fresh) {
      const { id } = file;
      const done = convert(file);
      handed.set(file.file, done);
      setPending((known) => new Set(known).add(id));
      done
        .catch((error: Error) => {
          handed.delete(file.file);
          if (!attached.current.some((own) => own.id === id)) return;
          remove(id);
          onFailed(error);
        })
        .finally(() => setPending((known) => new Set([...known].filter((own) => own !== id))));
    }
  }, [files]);

  return {
    pending,
    /** With what was said about the file since. */
    result: async (file: A): Promise<F> => ({
      ...(await ((handed.get(file.file) as Promise<F> | undefined) ?? convert(file))),
      note: file.note,
    }),
  };
}
