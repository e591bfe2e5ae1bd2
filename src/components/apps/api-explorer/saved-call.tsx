/*
 * Shows a saved API call and sends it, and holds the title and Send button that the operation form
 * uses too. SavedCall has savedCallFor complete the written-down request, then shows and sends
 * that same result. Sender is what both kinds of call get from their owner.
 */
import { Send } from 'lucide-react';
import type { ReactNode } from 'react';
import type { ApiCallRequest, ApiCatalogService, SavedRequest } from '@/common/apps/api-calls';
import { savedCallFor } from '@/src/components/apps/api-request.pure';
import { Button, Mono } from '@/src/components/kit';

export interface Sender {
  sending: boolean;
  /** Where the service answers; nothing can be sent without it. */
  base: string | null;
  /**
   * Project and environment are left out of the request, so whoever passes this in has to add
   * them.
   */
  onSend: (request: Omit<ApiCallRequest, 'projectId' | 'environment'>) => unknown;
  /** Stands right below what was pressed, above all that can be filled in. */
  answer: ReactNode;
}

export function CallTitle({
  title,
  method,
  path,
  children,
}: {
  title: string;
  method: string;
  path: string;
  children?: ReactNode;
}) {
  return (
    <header className="flex flex-wrap items-start gap-x-3 gap-y-2">
      <div className="min-w-40 flex-1">
        <h3 className="font-medium text-base">{title}</h3>
        <Mono className="break-all text-muted-foreground text-xs">
          <span className="font-medium text-link">{method}</span> {path}
        </Mono>
      </div>
      <div className="flex shrink-0 items-center gap-2">{children}</div>
    </header>
  );
}

/**
 * Disabled while a call is under way, without a base, or while the caller says something is
 * missing. The tooltip explains only the missing base.
 */
export const SendCallButton = ({
  sending,
  base,
  isIncomplete = false,
  onClick,
}: Pick<Sender, 'sending' | 'base'> & { isIncomplete?: boolean; onClick: () => void }) => (
  <Button
    size="sm"
    disabled={sending || !base || isIncomplete}
    title={base ? undefined : 'The service isn’t running there.'}
    onClick={onClick}
  >
    <Send aria-hidden="true" />
    Send
  </Button>
);

/** A call as the service's team wrote it down, ready to go out. */
export function SavedCall({
  request,
  service,
  onSend,
  answer,
  ...sender
}: Sender & { request: SavedRequest; service: ApiCatalogService | undefined }) {
  const { name, note, method, path } = request;
  // May add a JSON content type and the credentials of a matching operation. Without a service,
  // envCredentials is empty.
  const call = savedCallFor(request, service);
  const { headers, body } = call;
  const lines = Object.entries(headers).map((header) => header.join(': '));
  // Headers, a blank line, then the body, as in an HTTP message. With only one of the two there is
  // no blank line, and with neither the text is '' and no box is drawn.
  const text = [...lines, ...(lines.length > 0 && body ? [''] : []), ...(body ? [body] : [])].join('\n');
  return (
    <section aria-label={name} className="space-y-3">
      <CallTitle title={name} method={method} path={path}>
        <SendCallButton {...sender} onClick={() => onSend(call)} />
      </CallTitle>
      {note ? <p className="text-muted-foreground text-sm">{note}</p> : null}
      {answer}
      {text ? (
        <pre className="max-h-60 overflow-auto rounded-md bg-muted p-3 font-mono text-xs">{text}</pre>
      ) : null}
    </section>
  );
}
