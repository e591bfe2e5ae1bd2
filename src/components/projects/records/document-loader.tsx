'use client';

import dynamic from 'next/dynamic';
import { useEffect, useState } from 'react';
import type { DocumentRow } from '@/common/memory/records';
import { Button, ErrorNote, Spinner } from '@/src/components/kit';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';

const loading = () => <Spinner label="Loading document…" className="p-4" />;
// The editor is larger than all the rest of these pages.
const DocumentEditor = dynamic(() => import('./document-editor').then((module) => module.DocumentEditor), {
  ssr: false,
  loading,
});

/** Reads a document and hands it to the editor, which from then on knows better than any later answer. */
export function DocumentLoader({
  projectId,
  documentId,
  onBack,
}: {
  projectId: string;
  documentId: string;
  onBack: () => void;
}) {
  const path = `/projects/${encodeURIComponent(projectId)}/documents/${encodeURIComponent(documentId)}`;
  const { data, error, refreshing, reload } = useQuarnFetch<DocumentRow>(path);
  const [document, setDocument] = useState<DocumentRow | null>(null);
  // What was read some time ago stands in for the answer while that is on its way; nobody should write into it.
  const answer = refreshing || error ? null : data;
  useEffect(() => {
    if (answer) setDocument((known) => (known?.id === answer.id ? known : answer));
  }, [answer]);

  if (document?.id === documentId) {
    return <DocumentEditor key={documentId} document={document} onSaved={setDocument} onBack={onBack} />;
  }
  if (!error || refreshing) return loading();
  return (
    <div className="mx-auto max-w-md space-y-3 py-8">
      <ErrorNote reason={error.message || 'Couldn’t load this document.'} onRetry={reload} />
      <Button size="sm" variant="outline" onClick={onBack}>
        Back to the documents
      </Button>
    </div>
  );
}
