'use client';

import { useRouter } from 'next/navigation';
import { quarnAppHref } from '@/src/components/common/page-links.pure';
import { useProjectApps } from '@/src/quarn-client/use-project-apps';
import { NewAppDialog } from './new-app-dialog';
import { useCreateApp } from './use-create-app';

/** From the wish for an app to its page. Show it while it is wanted. */
export function NewApp({ projectId, onClose }: { projectId: string; onClose: () => void }) {
  const router = useRouter();
  const { reload } = useProjectApps(projectId);
  const { state, create } = useCreateApp();
  const made = state?.phase === 'error' ? state.appId : undefined;

  return (
    <NewAppDialog
      onClose={onClose}
      progress={state}
      onCreate={async (type, manifest, name) => {
        const { manifestId, variantId: manifestVariant, framework } = manifest ?? {};
        const app = { projectId, type, name, manifestId, manifestVariant, framework };
        const end = await create(app, made);
        if ('appId' in end) reload();
        if (end.phase !== 'done') return;
        onClose();
        router.push(quarnAppHref(end.appId, { projectId }));
      }}
    />
  );
}
