'use client';

import type { MouseEvent } from 'react';
import { MarkdownView } from '@/src/components/common/markdown-view';
import { openExternalUrl } from '@/src/components/common/open-links';

/**
 * What somebody wrote. Agents link to files as readily as to pages ("[the report](out/report.md)"): followed as
 * they stand, such links would lead this window away.
 */
export function MessageText({
  content,
  byAgent = true,
  compact = false,
  onOpenPath,
}: {
  content: string;
  byAgent?: boolean;
  compact?: boolean;
  onOpenPath?: (path: string) => void;
}) {
  const onClickCapture = (event: MouseEvent) => {
    const address = (event.target as Element).closest('a')?.getAttribute('href');
    if (address === null || address === undefined || /^https?:\/\//i.test(address)) return;
    event.preventDefault();
    event.stopPropagation();
    if (/^[a-z][a-z\d+.-]+:/i.test(address)) openExternalUrl(address);
    else if (!address.startsWith('#')) onOpenPath?.(pathOfLink(address));
  };
  return (
    <div onClickCapture={onClickCapture} className="min-w-0 max-w-[68ch]">
      <MarkdownView isAssistantContent={byAgent} compact={compact} content={content} />
    </div>
  );
}

/** "src/a%20b.ts:12" names line 12 of a file. */
function pathOfLink(address: string): string {
  const path = address.replace(/[?#].*$/, '').replace(/(?::\d+){1,2}$/, '');
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}
