'use client';

import { CircleCheck, Download, Hammer, Upload } from 'lucide-react';
import { useState } from 'react';
import { type DesktopTarget, type DesktopTargets, INSTALLER_CONFIG_FILE } from '@/common/apps/builds';
import { to } from '@/common/daemon/routes';
import type { AppRecord } from '@/common/records/app';
import type { PublishedInstaller } from '@/common/records/desktop-release';
import { formatFileSize } from '@/common/text/byte-size.pure';
import { agoLabel } from '@/common/text/relative-time.pure';
import { Ago } from '@/src/components/common/ago';
import { Button, ErrorNote, PanelCaption, SegmentedChoice, Spinner } from '@/src/components/kit';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { AskToFix } from './ask-to-fix';
import { JobReport } from './mobile-publish/job-report';
import { CopyLinkRow } from './mobile-publish/publish-rows';
import { FOLLOWED, useAppAction } from './mobile-publish/use-mobile';

/**
 * Typed as a record over the targets, so a newly added system doesn't compile until it has a label
 * here.
 */
const SYSTEM: Record<DesktopTarget, string> = { mac: 'Mac', win: 'Windows', linux: 'Linux' };

/** Makes the installer of a desktop app on this computer, and puts it where customers get it. */
export function DesktopInstallers({ app, onAsk }: { app: AppRecord; onAsk: (text: string) => void }) {
  const appId = app.id;
  // Holds, for each system, the reason it can't be built here, its published release and the build
  // being uploaded. Building changes the other list, publishing changes this one, which is why
  // they are reloaded separately.
  const { data, error, reload } = useQuarnFetch(to('/apps/:appId/desktop/targets', { appId }), {
    // Whoever comes back during an upload sees it end.
    refreshMs: (known) => (known?.targets.some(({ uploading }) => uploading) ? 2_000 : undefined),
  });
  const { data: list, reload: reloadJobs } = useQuarnFetch(
    to('/apps/:appId/desktop/builds', { appId }),
    FOLLOWED,
  );
  // While a request runs, busy is the name it was sent under: "build", "cancel" or "publish" with
  // the id of the build. Buttons compare it with their own name to decide which of them shows the
  // loading state.
  const { send, busy, error: refusal } = useAppAction();
  // Null until somebody picks a system. Until then the choice follows the builds: the first one
  // listed, or the system of this computer if there are none.
  const [chosen, setChosen] = useState<DesktopTarget | null>(null);
  if (error) return <ErrorNote reason={error.message} onRetry={reload} />;
  if (!data || !list) return <Spinner label="Looking at what can be built here…" />;
  const jobs = list.builds;

  // Whoever comes back comes back to what they built.
  const target = chosen ?? jobs[0]?.target ?? data.current;
  // If the system isn't among the targets, all three are undefined, which reads as no obstacle, no
  // release and no upload.
  const { reason, release, uploading } = data.targets.find((one) => one.target === target) ?? {};
  // The first build listed for this system stands for it; further ones aren't shown.
  const job = jobs.find((one) => one.target === target);
  // Two sources are needed. The request sent from here shows at once, and the daemon's own record
  // still tells of the upload after somebody has left the page and come back.
  const isUploading = job !== undefined && (uploading === job.id || busy === `publish ${job.id}`);
  // What lies in the app's code is for its agent to mend.
  const problem =
    job?.status === 'failed'
      ? `${job.error}\n${job.output.slice(-2_000)}`
      : refusal?.includes(INSTALLER_CONFIG_FILE) && refusal;
  // The system goes along in the body. Afterwards the list of builds is read again, so the new
  // build and its progress appear below.
  const build = async () => {
    const path = to('/apps/:appId/desktop/build', { appId });
    await send('build', askDaemon({ path, method: 'POST', body: { target } }));
    reloadJobs();
  };
  const cancel = async () => {
    if (job) {
      const path = to('/apps/:appId/desktop/build/:jobId/cancel', { appId, jobId: job.id });
      await send('cancel', askDaemon({ path, method: 'POST' }));
    }
    // Read again even when the cancel was refused, since the build may have ended by itself in the
    // meantime.
    reloadJobs();
  };
  const publish = async () => {
    // The button exists only with a finished build; the check also tells the compiler that there
    // is one.
    if (!job) return;
    const path = to('/apps/:appId/desktop/build/:jobId/publish', { appId, jobId: job.id });
    // The id is part of the name, so the sign of an upload belongs to this very build and doesn't
    // carry over when another system is chosen.
    await send(`publish ${job.id}`, askDaemon({ path, method: 'POST' }));
    // The new release is part of the targets and not of the builds. Once it is here, its build id
    // equals that of the job, and the links replace the publish button.
    reload();
  };
  // The latest build and the published release can differ. If build 3 is published and build 5 has
  // succeeded, the card of 5 offers to publish and a second card keeps the links of 3. Once 5 is
  // published, the ids agree and one card remains. If 5 had failed, the card of 3 would still be
  // there, along with the report and the offer to ask the agent.
  return (
    <div className="max-w-3xl space-y-4">
      <div className="flex flex-wrap items-center gap-3">
        <SegmentedChoice
          label="System"
          value={target}
          onChange={setChosen}
          options={data.targets.map((one) => ({ value: one.target, label: SYSTEM[one.target] }))}
        />
        <Button
          variant={job?.status === 'succeeded' ? 'outline' : 'default'}
          size="sm"
          // A new one would take the place of the file that is on its way.
          disabled={
            Boolean(reason ?? uploading) || !data.linked || busy !== null || job?.status === 'running'
          }
          onClick={build}
          loading={busy === 'build'}
          icon={<Hammer aria-hidden="true" />}
        >
          {job ? 'Build again' : `Build for ${SYSTEM[target]}`}
        </Button>
      </div>
      {reason ? <p className="max-w-prose text-muted-foreground">{reason}</p> : null}
      {data.linked ? null : (
        <p className="text-muted-foreground">
          This app’s code isn’t on this computer yet. Bring it here first.
        </p>
      )}
      {reason ? null : <Unsigned target={target} signing={data.signing} />}
      {refusal ? <ErrorNote className="whitespace-pre-wrap" reason={refusal} /> : null}
      {job?.status === 'succeeded' ? (
        <div className="space-y-3 rounded-lg border bg-surface p-4">
          <p className="flex flex-wrap items-center gap-2">
            <Download aria-hidden="true" className="size-4 text-muted-foreground" />
            <span className="break-all font-medium">{job.artifactPath?.split(/[\\/]/).pop()}</span>
            <span className="text-faint text-sm">
              {formatFileSize(job.artifactBytes ?? 0)} · {job.signed ? 'signed' : 'not signed'} ·{' '}
              <Ago at={job.finishedAt} as={agoLabel} />
            </span>
          </p>
          {release?.jobId === job.id ? (
            <ReleaseLinks release={release} />
          ) : (
            <Button
              size="sm"
              disabled={busy !== null}
              onClick={publish}
              loading={isUploading}
              icon={<Upload aria-hidden="true" />}
            >
              {isUploading ? 'Uploading…' : 'Publish the installer'}
            </Button>
          )}
        </div>
      ) : null}
      {release && release.jobId !== job?.id ? (
        <div className="space-y-3 rounded-lg border bg-surface p-4">
          <p className="flex flex-wrap items-center gap-2">
            <Download aria-hidden="true" className="size-4 text-muted-foreground" />
            <span className="break-all font-medium">{release.fileName}</span>
            <span className="text-faint text-sm">
              {formatFileSize(release.bytes)} · published <Ago at={release.publishedAt} as={agoLabel} />
            </span>
          </p>
          <ReleaseLinks release={release} />
        </div>
      ) : null}
      {job ? <JobReport key={job.id} job={job} takes="a few minutes" onCancel={cancel} /> : null}
      {problem ? (
        <AskToFix
          problem={`The installer of this app for ${SYSTEM[target]} can’t be made.`}
          said={problem}
          onAsk={onAsk}
        />
      ) : null}
    </div>
  );
}

/**
 * The address for updates is shown only if the release has one; the download link is shown either
 * way.
 */
function ReleaseLinks({ release: { downloadUrl, updateBaseUrl } }: { release: PublishedInstaller }) {
  return (
    <>
      <p className="flex items-center gap-2 text-success">
        <CircleCheck aria-hidden="true" className="size-4" />
        Anyone with this link can download it.
      </p>
      <CopyLinkRow label="Download link" url={downloadUrl} />
      {updateBaseUrl ? (
        <CopyLinkRow label="Where installed apps look for updates" url={updateBaseUrl} />
      ) : null}
    </>
  );
}

/** To be known before the installer is sent to anybody. */
function Unsigned({ target, signing }: { target: DesktopTarget; signing: DesktopTargets['signing'] }) {
  // Nothing to warn about: Linux gets no caption, Windows needs its certificate, and a Mac needs
  // both signing and notarization. A Mac app that is signed but not notarized therefore passes on
  // to the text below.
  if (target === 'linux' || (target === 'win' ? signing.win : signing.mac && signing.macNotarize))
    return null;
  // Here something is known to be lacking. For a Mac, being signed can then only mean that
  // notarization is what remains, so one check is enough to choose between the two Mac texts.
  return (
    <PanelCaption className="max-w-prose">
      {target === 'win'
        ? 'There is no certificate yet, so Windows will warn people about the installer. Add WIN_CSC_LINK and WIN_CSC_KEY_PASSWORD to the app’s keys on this computer.'
        : signing.mac
          ? 'The app is signed but not notarized, so other Macs will warn about it. Add APPLE_ID, APPLE_APP_SPECIFIC_PASSWORD and APPLE_TEAM_ID to the app’s keys on this computer.'
          : 'There is no certificate yet, so other Macs will call the app damaged. Add CSC_LINK and CSC_KEY_PASSWORD to the app’s keys on this computer.'}
    </PanelCaption>
  );
}
