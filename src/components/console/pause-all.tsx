'use client';

import { Pause } from 'lucide-react';
import { toast } from 'sonner';
import { to } from '@/common/daemon/routes';
import { plural } from '@/common/text/title-case.pure';
import { holdMessages } from '@/src/components/composer/message-queue';
import { Button, useBusy } from '@/src/components/kit';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';

/** Stops every agent of a project. */
export function PauseAll({
  projectId,
  size = 'sm',
  onPaused,
}: {
  projectId: string;
  size?: 'xs' | 'sm';
  onPaused: () => void;
}) {
  const call = useQuarnAction();
  const [pausing, pause] = useBusy(async () => {
    // Called before the request goes out, so the hold on messages doesn't wait for the agents to
    // be stopped.
    holdMessages(projectId);
    const path = to('/projects/:projectId/console/pause', { projectId });
    const reply = await call({ path, method: 'POST' });
    // A reply that stopped nobody is still ok, but gets a neutral notice instead of a success.
    if (!reply.ok) toast.error(reply.error.message || 'The agents couldn’t be stopped. Try again.');
    else if (reply.data.stopped === 0) toast('Nothing was running in this project.');
    else toast.success(`Stopped ${plural(reply.data.stopped, 'agent')} in this project.`);
    // Runs whatever the reply was, so the caller hears of a refused request too.
    onPaused();
  });
  return (
    <Button size={size} variant="outline" disabled={pausing} onClick={() => void pause()}>
      <Pause aria-hidden="true" />
      {pausing ? 'Pausing…' : 'Pause everything'}
    </Button>
  );
}
