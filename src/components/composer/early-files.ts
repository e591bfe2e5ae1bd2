import { useEffect, useRef, useState } from 'react';
import type { PromptFile } from './prompt-files.pure';

/**
 * Hands files over as soon as they are attached, so that a message with large ones leaves at once. A file that can't be
 * handed over is told of and taken out again.
 */
export function useEarlyFiles<A extends PromptFile, F extends PromptFile>(
  enabled: boolean,
  { files, remove }: { files: readonly A[]; remove: (id: string) => void },
  convert: (file: A) => Promise<F>,
  onFailed: (error: Error) => void,
) {
  const handed = useRef(new Map<string, Promise<F>>());
  const [pending, setPending] = useState<ReadonlySet<string>>(new Set());
  const attached = useRef(files);
  attached.current = files;

  // biome-ignore lint/correctness/useExhaustiveDependencies: only another file is something to do
  useEffect(() => {
    const fresh = enabled ? files.filter(({ id }) => !handed.current.has(id)) : [];
    for (const file of fresh) {
      const { id } = file;
      const done = convert(file);
      handed.current.set(id, done);
      setPending((known) => new Set(known).add(id));
      done
        .catch((error: Error) => {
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
      ...(await (handed.current.get(file.id) ?? convert(file))),
      note: file.note,
    }),
  };
}
