import { useEffect, useMemo, useRef, useState } from 'react';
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
  const [done, setDone] = useState<ReadonlySet<string>>(new Set());
  const followed = useRef(new Set<string>());
  const attached = useRef(files);
  attached.current = files;

  // biome-ignore lint/correctness/useExhaustiveDependencies: only another file is something to do
  useEffect(() => {
    const fresh = enabled ? files.filter(({ id }) => !followed.current.has(id)) : [];
    for (const own of fresh) {
      const { id, file } = own;
      followed.current.add(id);
      const handing = handed.get(file) ?? convert(own);
      handed.set(file, handing);
      handing.then(
        () => setDone((known) => new Set(known).add(id)),
        (error: Error) => {
          handed.delete(file);
          if (!attached.current.some((one) => one.id === id)) return;
          remove(id);
          onFailed(error);
        },
      );
    }
  }, [files]);

  // From the moment they are attached: nobody can send before the work on them has begun.
  const pending = useMemo(
    () => new Set(enabled ? files.flatMap(({ id }) => (done.has(id) ? [] : id)) : []),
    [enabled, files, done],
  );
  return {
    pending,
    /** With what was said about the file since. */
    result: async (file: A): Promise<F> => ({
      ...(await ((handed.get(file.file) as Promise<F> | undefined) ?? convert(file))),
      note: file.note,
    }),
  };
}
