'use client';

import dynamic from 'next/dynamic';
import { Spinner } from '@/src/components/kit';

/** Code to read or to write, in one dark look. The editor itself is fetched when the first one is shown. */
export const CodeEditor = dynamic(() => import('./editor').then((module) => module.Editor), {
  ssr: false,
  loading: () => (
    <div className="grid size-full min-h-24 place-items-center bg-[#0a0a0a]">
      <Spinner />
    </div>
  ),
});
