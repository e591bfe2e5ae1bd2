'use client';

import { useEffect, useState } from 'react';
import type { ApiFetchResult } from '@/common/daemon/envelope';
import { to } from '@/common/daemon/routes';
import type { DocumentRow } from '@/common/records/project-memory';
import { Button, ErrorNote, Spinner } from '@/src/components/kit';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';

const loading = () => <Spinner label="Loading document…" className="p-4" />;
/**
 * The editor is larger than all the rest of these pages. React holds back what is `lazy` for a third of a second once a
 * wheel has turned, in which whoever made a document already writes its name.
 */
const loadEditor = () => import('./document-editor').then((module) => module.DocumentEditor);
export const prepareEditor = () =>
  void globalThis.requestIdleCallback?.(() => void loadEditor().catch(() => {}));

/** The editor, once it is loaded. Where that fails, the page says that it has stopped working. */
function useEditor() {
  const [loaded, setLoaded] = useState<{
    DocumentEditor?: Awaited<ReturnType<typeof loadEditor>>;
    failure?: unknown;
  }>({});
  useEffect(() => {
    loadEditor().then(
      (DocumentEditor) => setLoaded({ DocumentEditor }),
      (failure) => setLoaded({ failure }),
    );
  }, []);
  if (loaded.failure) throw loaded.failure;
  return loaded.DocumentEditor;
}

/**
 * Reads a document once and hands it to the editor, which from then on knows better. What a shared read remembers from
 * an earlier look would be too old to write on.
 */
export function DocumentLoader({
  projectId,
  documentId,
  narrow = false,
  onBack,
}: {
  projectId: string;
  documentId: string;
  narrow?: boolean;
  onBack: () => void;
}) {
  const call = useQuarnAction();
  const path = to('/projects/:projectId/documents/:documentId', { projectId, documentId });
  const [attempt, setAttempt] = useState(0);
  const [answer, setAnswer] = useState<ApiFetchResult<DocumentRow> | null>(null);
  const DocumentEditor = useEditor();
  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt asks again
  useEffect(() => {
    let gone = false;
    setAnswer(null);
    void call({ path }).then((reply) => {
      if (!gone) setAnswer(reply);
    });
    return () => {
      gone = true;
    };
  }, [call, path, attempt]);

  if (!answer) return loading();
  if (answer.ok) {
    return DocumentEditor && answer.data.id === documentId ? (
      <DocumentEditor key={documentId} document={answer.data} narrow={narrow} onBack={onBack} />
    ) : (
      loading()
    );
  }
  return (
    <div className="mx-auto max-w-md space-y-3 py-8">
      <h1 className="sr-only">Document</h1>
      {answer.status === 404 ? (
        <p className="text-muted-foreground">This document was deleted.</p>
      ) : (
        <ErrorNote
          reason={answer.error.message || 'Couldn’t load this document.'}
          onRetry={() => setAttempt(attempt + 1)}
        />
      )}
      <Button size="sm" variant="outline" onClick={onBack}>
        Back to the documents
      </Button>
    </div>
  );
}
