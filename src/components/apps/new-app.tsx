'use client';

import { useRouter } from 'next/navigation';
import { toast } from 'sonner';
import { messageOf } from '@/common/text/error-message.pure';
import { keepDraft } from '@/src/components/common/drafts';
import { quarnAppHref } from '@/src/components/common/page-links.pure';
import { enter } from '@/src/components/common/use-entered';
import { startAppConversation } from '@/src/components/conversation/start-app-conversation';
import { useCreateApp } from '@/src/components/conversation/use-create-app';
import { useProjectApps } from '@/src/quarn-client/use-project-apps';
import { NewAppDialog } from './new-app-dialog';

/** From the wish for an app to the talk about it, or to its page. Show it while it is wanted. */
export function NewApp({ projectId, onClose }: { projectId: string; onClose: () => void }) {
  const router = useRouter();
  const { reload } = useProjectApps(projectId);
  const { state, create } = useCreateApp();
  // One draft per project, so a request begun for one project doesn't turn up in another.
  const draft = `new app ${projectId}`;
  // Set when the last try failed after the app had come into being. It is handed to `create` on
  // the retry, so that the retry can refer to that app.
  const made = state?.phase === 'error' ? state.appId : undefined;

  /** Where the team answers. What can't be sent waits in the field on the app's page. */
  const ask = async (id: string, name: string, type: string, task: string) => {
    try {
      // The `await` matters: without it a rejected promise would leave the function before `catch`
      // could see it.
      return await startAppConversation({ projectId, app: { id, name, type }, task });
    } catch (reason) {
      // Filed under the app's own id, apart from the project's draft, which is cleared right
      // afterwards.
      keepDraft(`app:${id}`, task);
      const description = messageOf(reason);
      toast.error('The app is there, but your request couldn’t be sent. Send it from here.', { description });
      // Null sends the caller to the app's page instead of a conversation.
      return null;
    }
  };
  return (
    <NewAppDialog
      requestDraft={draft}
      onClose={onClose}
      progress={state}
      onCreate={async (type, manifest, name, request) => {
        const { manifestId, variantId: manifestVariant, framework } = manifest ?? {};
        const app = { projectId, type, name, manifestId, manifestVariant, framework };
        const end = await create(app, made);
        // Comes before the phase check, so an app whose later setup failed is fetched into the
        // project's list too.
        if ('appId' in end) reload();
        // On an error the dialog stays open and shows it through `state`; the draft is kept as
        // well.
        if (end.phase !== 'done') return;
        const talk = request ? await ask(end.appId, name, type, request) : null;
        onClose();
        // Cleared only now, when the request has either been sent or been kept under the app.
        enter(draft, '');
        router.push(talk ?? quarnAppHref(end.appId, { projectId }));
      }}
    />
  );
}
