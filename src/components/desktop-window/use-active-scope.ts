'use client';

import { useEffect, useState } from 'react';
import type { ActiveScope } from '@/common/daemon/session';
import { quarnApi } from '@/src/quarn-client/desktop-api';

const NONE: ActiveScope = { projectId: null, orgId: null, projectName: null };

/** The project that is open in the main window, for windows that have no frame around their page. */
export function useActiveScope(): ActiveScope {
  const [scope, setScope] = useState(NONE);
  useEffect(() => {
    const api = quarnApi();
    if (!api) return;
    const stop = api.onScopeChanged(setScope);
    api.getActiveScope().then(setScope, () => {});
    return stop;
  }, []);
  return scope;
}
