'use client';

import { type Ref, useEffect, useState } from 'react';
import { isLoopbackHost } from '@/common/text/web-address.pure';
import { cn, Spinner } from '@/src/components/kit';
import { quarnApi } from '@/src/quarn-client/desktop-api';

const SANDBOX =
  'allow-forms allow-modals allow-popups allow-popups-to-escape-sandbox allow-presentation allow-same-origin allow-scripts allow-storage-access-by-user-activation';

/** An app of this computer hears of its changed code, and asks its other servers, over the local network. */
const LOCAL_NETWORK = 'loopback-network';

/** A web page inside the app, once the desktop has agreed to let it be framed. */
export function PreviewFrame({
  ref,
  url,
  title,
  className,
}: {
  ref?: Ref<HTMLIFrameElement>;
  url: string;
  title: string;
  className?: string;
}) {
  const [answer, setAnswer] = useState<{ url: string; allowed: boolean } | null>(null);
  useEffect(() => {
    let left = false;
    const register = quarnApi()?.registerPreviewUrl(url) ?? Promise.resolve(false);
    void register.catch(() => false).then((allowed) => left || setAnswer({ url, allowed }));
    return () => {
      left = true;
    };
  }, [url]);

  const isLocal = URL.canParse(url) && isLoopbackHost(new URL(url).hostname);
  if (answer?.url !== url) {
    return (
      <div className={cn('grid place-items-center', className)}>
        <Spinner label="Loading preview…" />
      </div>
    );
  }
  if (!answer.allowed) {
    return (
      <div className={cn('grid place-items-center p-6', className)}>
        <p className="rounded-lg border border-dashed px-4 py-3 text-muted-foreground">
          {isLocal
            ? 'The app doesn’t answer yet. Load it again in a moment.'
            : 'This one lives on the web. Open it in your browser to see it.'}
        </p>
      </div>
    );
  }
  return (
    <iframe
      ref={ref}
      src={url}
      title={title}
      sandbox={SANDBOX}
      allow={isLocal ? LOCAL_NETWORK : undefined}
      // A page that knows dark too would else write in white on this white.
      className={cn('scheme-light w-full bg-white', className)}
    />
  );
}
