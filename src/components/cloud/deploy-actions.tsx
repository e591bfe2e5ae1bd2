'use client';

import { Rocket, Upload } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { ShipEnvironment } from '@/common/apps/ship-status';
import { AppFolder } from '@/common/records/app-folder';
import { listOf } from '@/common/records/schema';
import { type LineNotice, NoticeLine, refusalNotice } from '@/src/components/apps/notice-line';
import { WaitingNote } from '@/src/components/apps/published/waiting-note';
import { useOpenApp } from '@/src/components/apps/use-open-app';
import { Button, Card } from '@/src/components/kit';
import { useApprovalRequests } from '@/src/quarn-client/use-approvals';
import { useDeployProgress } from '@/src/quarn-client/use-progress';
import { usePublish } from '@/src/quarn-client/use-publishing';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';

/** The status beside it hears of the publish by itself. */
const NOTHING = () => {};

/** Publishes an app to its test site or to its customers, and answers an agent that wants to. */
export function DeployActions({
  projectId,
  webAppId,
  onDeployStarted,
}: {
  projectId: string;
  webAppId: string;
  /**
   * Called after any reply that is ok, also when the publish was skipped because nothing had
   * changed.
   */
  onDeployStarted?: (environment: ShipEnvironment) => void;
}) {
  const { data: folders } = useQuarnFetch('/app-folders', {
    reads: listOf(AppFolder),
    query: { project: projectId },
  });
  // Never another app's folder: its code would be published under this one's name.
  const folder = folders?.find(({ web_app_id, exists }) => exists && web_app_id === webAppId);
  // Null while the folders are still being read, when none matches, and when the match has no
  // local path. The preview button is disabled in all three cases, as a preview is built from the
  // local code. Production promotes a preview that exists already and needs no folder.
  const cwd = folder?.local_path ?? null;
  const { sending, send, forget } = usePublish(projectId, webAppId, cwd, NOTHING);
  // A publish that ended in an error no longer counts as under way, so both buttons can be pressed
  // again.
  const underWay = sending && !sending.error ? sending.environment : null;
  const [notice, setNotice] = useState<LineNotice | null>(null);
  const openApp = useOpenApp(projectId);
  // Without any progress yet, `hasEnded` is false and `told` is undefined.
  const { terminal: hasEnded = false, message: told } = useDeployProgress(projectId, webAppId) ?? {};
  // A notice such as "Preview deploy started." is out of date once the deploy has ended. The
  // effect runs when `hasEnded` changes, so a notice set afterwards stays until the next deploy
  // has gone from running to ended.
  useEffect(() => {
    if (hasEnded) setNotice(null);
  }, [hasEnded]);

  // Sends one publish and tells how it was received, not how it ends; the end comes through
  // `useDeployProgress`.
  const deploy = async (environment: ShipEnvironment) => {
    setNotice(null);
    const reply = await send(environment);
    // Without a reply there is nothing to tell: no notice is set, and `onDeployStarted` isn't
    // called.
    if (!reply) return;
    if (reply.ok) {
      const what = environment === 'production' ? 'Production' : 'Preview';
      const text = reply.data.skipped
        ? 'Nothing has changed since it was published.'
        : `${what} deploy started.`;
      setNotice({ tone: 'success', text });
      onDeployStarted?.(environment);
    } else {
      // Shown where the refusal means that an approval is pending. This function doesn't send
      // again by itself, hence the request to retry.
      const awaiting = 'Approval requested — approve the prompt, then retry.';
      setNotice(refusalNotice(reply, awaiting, 'Deploy failed.'));
    }
  };
  // Makes either of the two buttons. While one environment is under way both are disabled, but
  // only its own button shows the loading state: with `underWay` at 'preview', production is
  // disabled and doesn't spin.
  const button = (environment: ShipEnvironment, disabled = false) => {
    const Icon = environment === 'production' ? Rocket : Upload;
    return (
      <Button
        size="sm"
        variant={environment === 'production' ? 'default' : 'outline'}
        disabled={disabled || underWay !== null}
        onClick={() => deploy(environment)}
        loading={underWay === environment}
        icon={<Icon aria-hidden="true" />}
      >
        {environment === 'production' ? 'Deploy Production' : 'Deploy Preview'}
      </Button>
    );
  };

  // The warning about missing code waits for `folders`, or it would flash up while they are being
  // read. Cancel is offered only while `waitsUntil` is set, and calls `forget`. The notice is
  // dropped when its text equals the progress message.
  return (
    <Card className="flex flex-col gap-3 p-4">
      <div>
        <h3 className="flex items-center gap-2 font-medium">
          <Rocket aria-hidden="true" className="size-4 text-muted-foreground" />
          Deploy
        </h3>
        <p className="mt-1 max-w-prose text-muted-foreground text-sm">
          Preview builds your current local code for review. Production promotes the latest ready preview; it
          does not start another preview build.
        </p>
      </div>
      <div className="flex flex-wrap gap-2">
        {button('preview', !cwd)}
        {button('production')}
      </div>
      {sending?.waitsUntil ? (
        <div className="flex items-center gap-2">
          <WaitingNote
            until={sending.waitsUntil}
            what={underWay === 'production' ? 'It goes live' : 'It is published'}
          />
          <Button size="xs" variant="ghost" onClick={forget}>
            Cancel
          </Button>
        </div>
      ) : null}
      <WaitingRelease projectId={projectId} />
      {folders && !cwd ? (
        <div className="flex items-end gap-3">
          <p className="flex-1 text-sm text-warning">
            The code of this app isn’t on this computer yet. Open the app to bring it here, and you can
            publish a preview. Production can still promote an existing ready preview.
          </p>
          <Button size="xs" variant="outline" onClick={() => openApp(webAppId)}>
            Open app
          </Button>
        </div>
      ) : null}
      {/* What the status below says needn't be said twice. */}
      <NoticeLine notice={notice?.text === told ? null : notice} />
    </Card>
  );
}

/** Somebody else, such as an agent, is about to make an app of this project live. */
function WaitingRelease({ projectId }: { projectId: string }) {
  // Matched by project and not by app, so the request may concern another app than the one this
  // card publishes. Only the first match is shown. Answering doesn't hide the box by itself; it
  // goes when the request leaves `requests`.
  const { requests, respond } = useApprovalRequests();
  const request = requests.find((one) => one.action === 'deploy.prod' && one.projectId === projectId);
  if (!request) return null;
  return (
    <div role="alert" className="rounded-md border border-(--bm-warning-dot)/45 bg-(--bm-warning-dot)/6 p-3">
      <p className="font-medium">{request.summary || 'Make this app live for your customers?'}</p>
      <p className="mt-1 text-muted-foreground text-sm">
        Going live is customer-facing, so Brimlet asks first. The deploy is already running and waiting on
        this answer.
      </p>
      <div className="mt-3 flex gap-2">
        <Button size="sm" onClick={() => respond(request.id, 'allow')}>
          Make it live
        </Button>
        <Button size="sm" variant="ghost" onClick={() => respond(request.id, 'deny')}>
          Not now
        </Button>
      </div>
    </div>
  );
}
