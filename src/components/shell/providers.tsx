'use client';

import { type ReactNode, useEffect } from 'react';
import { AuthProvider } from '@/src/auth/auth-context';
import { copyWithoutLook } from '@/src/components/common/copied-text';
import { ignoreStrayClicks } from '@/src/components/kit/stray-clicks';
import { followTheme } from '@/src/components/kit/theme';
import { Toaster } from '@/src/components/kit/toaster';
import { keepTypingTogether } from '@/src/components/kit/typing-undo';
import { giveFocusBack, passFocusOn } from '@/src/components/kit/use-return-focus';

/** What every window needs, whatever page it shows. */
export function Providers({ children }: { children: ReactNode }) {
  // Each function is itself the effect, so what it returns is what React calls as cleanup on
  // unmount. The empty lists keep the effects from running again at each render. They start in the
  // order written, `giveFocusBack` before `passFocusOn`.
  useEffect(followTheme, []);
  useEffect(giveFocusBack, []);
  useEffect(passFocusOn, []);
  useEffect(ignoreStrayClicks, []);
  useEffect(copyWithoutLook, []);
  useEffect(keepTypingTogether, []);
  return (
    <AuthProvider>
      {children}
      <Toaster />
    </AuthProvider>
  );
}
