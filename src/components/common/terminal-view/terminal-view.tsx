'use client';

import dynamic from 'next/dynamic';
import { Spinner } from '@/src/components/kit';

/** Where the user types into a shell that `openTerminal` started. Shells that aren't active are out of sight. */
export const TerminalView = dynamic(() => import('./screen').then((module) => module.Screen), {
  ssr: false,
  loading: () => <Spinner className="m-4" />,
});
