'use client';

import { useEffect, useState } from 'react';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { useRemembered } from '@/src/quarn-client/remembered';

const asChosen = (stored: string | null) => (stored === null ? null : stored === 'true');

/**
 * Whether what terminals print is there for a screen reader, too. It costs them speed, so that it is on where the system tells
 * of one, unless the user decided.
 */
export function useReadAloud() {
  const [chosen, choose] = useRemembered('brimlet-terminals-read-aloud', asChosen);
  const [reported, setReported] = useState(false);
  useEffect(() => {
    const desktop = desktopApi();
    desktop?.isReadAloud().then(setReported, () => {});
    return desktop?.onReadAloudChanged(setReported);
  }, []);
  return [chosen ?? reported, choose] as const;
}
