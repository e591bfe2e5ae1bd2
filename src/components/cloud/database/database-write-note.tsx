'use client';

import type { ComponentProps } from 'react';
import { useIsAsked } from '@/src/components/approvals/approval-center';
import { Spinner } from '@/src/components/kit';
import { WriteProblemNote } from '@/src/components/records/write-problem-note';

/** What stands in the way of a change to the database: while it goes on, that can be a question to the owner. */
export function DatabaseWriteNote({
  projectId,
  busy,
  problem,
}: ComponentProps<typeof WriteProblemNote> & { projectId: string; busy: boolean }) {
  const isAsked = useIsAsked(projectId, 'db.');
  if (busy && isAsked) return <Spinner label="Waiting for your approval…" />;
  return <WriteProblemNote problem={problem} />;
}
