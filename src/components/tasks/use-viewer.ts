'use client';

import { useMemo } from 'react';
import { initialsFor } from '@/common/text/title-case.pure';
import type { Viewer } from '@/src/components/conversation/thread/types';
import { useBrimletUserStore } from '@/src/stores/user';

/** The signed-in user, as conversations show them. */
export function useViewer(): Viewer {
  const { id, full_name, email, image_url } = useBrimletUserStore();
  // The object stays the same until one of the four fields changes. An empty name falls back to
  // the email just as a missing one does, for the initials too.
  return useMemo(
    () => ({ id, name: full_name || email, avatarUrl: image_url, initials: initialsFor(full_name || email) }),
    [id, full_name, email, image_url],
  );
}
