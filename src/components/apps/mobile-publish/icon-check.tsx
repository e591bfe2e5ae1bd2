'use client';

import { CircleCheck, ImageIcon } from 'lucide-react';
import { useRef, useState } from 'react';
import type { Platform } from '@/common/apps/builds';
import { to } from '@/common/daemon/routes';
import { MOST_PICTURE_BYTES } from '@/common/design/picture-limit';
import type { AppRecord } from '@/common/records/app';
import { fileAsDataUrl } from '@/src/components/common/file-upload';
import { Button, Card, ErrorNote, Spinner } from '@/src/components/kit';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { DrawIcon } from './draw-icon';
import { useAppAction } from './use-mobile';

/** The app's icon as its store will judge it. */
export function useAppIcon(appId: string, platform: Platform) {
  // The platform goes along as a query because the same picture can pass for one store and have
  // problems in the other.
  const { data, error, reload } = useQuarnFetch(to('/apps/:appId/mobile/icon', { appId }), {
    query: { platform },
  });
  // Problems that don't block are still listed but leave the icon ready: one with blocking false
  // gives true, and so does an empty list. Until the answer is there, isReady is false, so nobody
  // goes on with an icon that hasn't been looked at.
  return {
    icon: data,
    error,
    reload,
    isReady: data?.problems.every(({ blocking }) => !blocking) ?? false,
  };
}

export function IconCheck({
  app,
  projectId,
  platform,
  check,
  onSaved,
}: {
  app: Pick<AppRecord, 'id' | 'name'>;
  projectId: string;
  platform: Platform;
  /**
   * The owner calls useAppIcon and passes the result in, so its own way forward and this card go
   * by the same answer.
   */
  check: ReturnType<typeof useAppIcon>;
  onSaved?: () => void;
}) {
  const { icon, error, reload, isReady } = check;
  const input = useRef<HTMLInputElement>(null);
  const { send, busy, error: refusal } = useAppAction();
  /** Why the last picture wasn't taken. The one before stays. */
  const [refused, setRefused] = useState<{ platform: Platform; problems: string[] } | null>(null);
  // Chosen files and drawn icons both end here; drawn tells the daemon which of the two it gets.
  const keep = async (dataUrl: string, drawn = false) => {
    setRefused(null);
    const path = to('/apps/:appId/mobile/icon', { appId: app.id });
    const body = { dataUrl, platform, drawn };
    const answer = await send('icon', askDaemon({ path, method: 'POST', body }));
    // A request that failed is shown through refusal. That differs from a picture that arrived but
    // wasn't saved, whose problems go into refused below.
    if ('error' in answer) return;
    if (answer.data.saved) {
      // The stored icon has changed, so preview and problems are fetched anew before the owner
      // hears of it.
      reload();
      onSaved?.();
    } else setRefused({ platform, problems: answer.data.problems.map(({ message }) => message) });
  };
  if (error) return <ErrorNote reason={error.message} onRetry={reload} />;
  // A refusal counts for the platform it was given for: one for iOS disappears on switching to
  // Android and is back on returning.
  const isRefused = refused?.platform === platform;
  // The problems of a refused picture take the place of the stored icon's, though the preview
  // still shows the stored one. Undefined while the icon is loading, so nothing is listed.
  const problems = isRefused ? refused.problems : icon?.problems.map(({ message }) => message);
  return (
    <Card className="flex flex-wrap items-center gap-3 p-3">
      {icon?.preview ? (
        // biome-ignore lint/performance/noImgElement: the picture comes as text
        <img src={icon.preview} alt="App icon" className="size-12 shrink-0 rounded-lg border object-cover" />
      ) : (
        <span className="grid size-12 shrink-0 place-items-center rounded-lg border border-dashed text-faint">
          <ImageIcon aria-hidden="true" className="size-5" />
        </span>
      )}
      <div role="status" className="min-w-0 flex-1 basis-48 text-sm">
        {icon === null ? <Spinner label="Looking at the icon…" /> : null}
        {isRefused ? <p className="font-medium">That picture wasn’t taken.</p> : null}
        {problems?.map((problem) => (
          <p key={problem} className="text-warning">
            {problem}
          </p>
        ))}
        {isReady && !isRefused ? (
          <p className="flex items-center gap-1.5 text-muted-foreground">
            <CircleCheck aria-hidden="true" className="size-4 text-success" />
            The icon is ready for the store.
          </p>
        ) : null}
        {refusal ? <ErrorNote compact reason={refusal} /> : null}
      </div>
      <input
        ref={input}
        type="file"
        aria-label="Icon file"
        accept="image/png,image/jpeg"
        className="hidden"
        onChange={(event) => {
          // Without a chosen file this is undefined, and neither branch below runs.
          const [file] = event.target.files ?? [];
          // Checked before the file is read, so a huge one is never turned into text. A file of
          // exactly the limit passes.
          if (file && file.size > MOST_PICTURE_BYTES)
            setRefused({ platform, problems: ['It is larger than 12 MB. Choose a smaller one.'] });
          else if (file) void fileAsDataUrl(file).then((dataUrl) => keep(dataUrl));
          // Browsers fire no change event when the same file is chosen again; emptying the input
          // makes a second try with it work. The file taken above stays usable.
          event.target.value = '';
        }}
      />
      <DrawIcon projectId={projectId} name={app.name} onDrawn={(dataUrl) => keep(dataUrl, true)} />
      <Button size="sm" variant="outline" onClick={() => input.current?.click()} loading={busy !== null}>
        {icon?.preview ? 'Replace…' : 'Choose an icon…'}
      </Button>
    </Card>
  );
}
