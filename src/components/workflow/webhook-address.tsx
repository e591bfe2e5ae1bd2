'use client';

import { useCloudRead } from '@/src/actions/use-cloud-read';
import { getWebhookBaseUrl } from '@/src/actions/workflow-service';
import { CopyButton } from '@/src/components/kit';

const TOKEN = '{{WEBHOOK_BASE_URL}}';

/** What to call to start the workflow. The token in it stands for where the workflow service listens. */
export function WebhookAddress({ path }: { path: string }) {
  const { data: base } = useCloudRead('workflow-service/webhooks', getWebhookBaseUrl, { about: null });
  // The service listens there also when the path was written without its first slash.
  const own = path.replace(/^\/+/, '');
  const address = (text: string, label: string) => (
    <div className="flex items-center gap-1 rounded-md bg-muted py-1 pr-1 pl-2.5">
      <code className="min-w-0 flex-1 break-all font-mono text-xs">{text}</code>
      <CopyButton iconOnly label={label} text={text} />
    </div>
  );
  return (
    <section aria-label="Webhook URL">
      <h3 className="mb-1.5 font-medium text-sm">Webhook URL</h3>
      {address(`${TOKEN}/${own}`, 'Copy the webhook URL')}
      {base ? (
        <>
          <p className="mt-1.5 mb-1 text-faint text-xs">That is, for whoever calls it:</p>
          {/* Whoever calls it may refuse blanks and letters such as ü, and would take "?" for the end of the path. */}
          {address(`${base}/${own.split('/').map(encodeURIComponent).join('/')}`, 'Copy the whole address')}
        </>
      ) : null}
    </section>
  );
}
