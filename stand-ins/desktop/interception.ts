/*
 * Pauses page requests through the browser's Fetch domain and settles each with a command of that
 * domain. The paused event arrives for a request about to leave and again for its response, and
 * the two stages go separate ways. On the way out, the page's owner, a scheme's handler and the
 * hooks are consulted in that order, and the first that refuses or answers ends the matter. On the
 * way back only hooks take part. Which requests pause at all depends on the hooks registered in
 * the sessions, so the patterns are rebuilt when these change.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import { messageOf } from '@/common/text/error-message.pure';
import type { Browser } from './browser';
import { withSocketsSeen } from './page-sockets';
import { Session } from './session';
import { bodyOfAnswer } from './streamed-answers';
import { WebContents } from './web-contents';
import type { RequestDetails, ResponseDetails } from './web-request';

type Paused = Protocol.Fetch.RequestPausedEvent;
type Pattern = Protocol.Fetch.RequestPattern;

/**
 * Names by which hooks know the resource types; `describe` handles documents itself and calls a
 * type that isn't listed 'other'.
 */
const TYPES: Record<string, string> = {
  Stylesheet: 'stylesheet',
  Script: 'script',
  Image: 'image',
  Font: 'font',
  XHR: 'xhr',
  Fetch: 'xhr',
  EventSource: 'xhr',
  Ping: 'ping',
  Media: 'media',
  CSPViolationReport: 'cspReport',
};

/** What a page reads part by part. */
const STREAMED: ReadonlySet<string> = new Set(['Fetch', 'XHR', 'EventSource']);

/**
 * Stands between all pages and the network. Requests that the process answers itself never leave
 * it; navigations are put to the page's owner first; hooks see and change headers.
 */
export function interceptRequests({ cdp }: Browser): void {
  const refresh = () => {
    // Patterns hold for the whole browser, so one session's hook makes the requests of all
    // sessions pause; each request later asks only its own session's hooks.
    const hooks = Session.all().map((session) => session.webRequest);
    // These two pause without any hook: plain http in full, and https documents, since
    // `mayNavigate` has to see them.
    const patterns: Pattern[] = [
      { urlPattern: 'http://*' },
      { urlPattern: 'https://*', resourceType: 'Document' },
    ];
    // Other https requests make the detour through this process only while a hook wants to see
    // them leave.
    if (hooks.some((hook) => hook.has('onBeforeRequest', 'onBeforeSendHeaders', 'onSendHeaders'))) {
      patterns.push({ urlPattern: 'https://*' });
    }
    if (
      hooks.some((hook) =>
        hook.has('onHeadersReceived', 'onResponseStarted', 'onCompleted', 'onErrorOccurred'),
      )
    ) {
      // Without this pattern nothing pauses at the response stage, and `afterResponse` isn't
      // reached.
      patterns.push({ urlPattern: '*', requestStage: 'Response' });
    }
    cdp.send('Fetch.enable', { patterns }).catch(() => {});
  };
  // The same function serves the start and later changes, and sends the complete list each time.
  Session.hooksChanged = refresh;
  refresh();

  cdp.on('Fetch.requestPaused', async (paused) => {
    const { requestId } = paused;
    try {
      // One event serves both stages; a status or an error reason is present only once the network
      // has answered.
      const responded = paused.responseStatusCode !== undefined || paused.responseErrorReason !== undefined;
      await (responded ? afterResponse(paused) : beforeRequest(paused));
    } catch (error) {
      // A page that went away took its requests along; anything else is worth a line.
      const message = messageOf(error);
      // Nothing is left to settle here, so no command follows.
      if (/Invalid InterceptionId|browser has ended/i.test(message)) return;
      // A server that isn't there is no fault of ours.
      const { code } = error as NodeJS.ErrnoException;
      console.error(`[desktop] ${paused.request.method} ${paused.request.url} failed:`, code ?? error);
      // A paused request waits until it is told how to go on, so a failure in here must still end
      // it or the page would hang.
      await cdp.send('Fetch.failRequest', { requestId, errorReason: 'Failed' }).catch(() => {});
    }
  });

  async function beforeRequest(paused: Paused): Promise<void> {
    const { requestId, request, frameId, resourceType } = paused;
    const isRedirect = paused.redirectedRequestId !== undefined;
    // Comes first, because both the right to navigate and the choice of session depend on the
    // page. A request without a known page uses the default session.
    const page = await pageOf(paused);
    if (page && resourceType === 'Document' && !page.mayNavigate(request.url, frameId, isRedirect)) {
      await cdp.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      return;
    }
    const session = page?.session ?? Session.defaultSession;
    const details = describe(paused, page);
    // Whoever answers a scheme in place of the network answers also in place of its hooks.
    const handler = session.protocol.handlerOf(request.url);
    if (handler) {
      // The request ends here, so `onBeforeRequest` and the later hooks don't hear of it.
      await answer(paused, session, details, await handler(toRequest(paused, details)));
      return;
    }
    const { webRequest } = session;
    const { cancel, redirectURL } = await webRequest.ask<{ cancel: boolean; redirectURL: string }>(
      'onBeforeRequest',
      details,
    );
    if (cancel) {
      await cdp.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' });
      return;
    }
    // A new object, as `describe` leaves the headers out and `onBeforeRequest` is asked without
    // them.
    const sent = { ...details, requestHeaders: request.headers };
    const changed = await webRequest.ask<{
      cancel: boolean;
      requestHeaders: Record<string, string | string[]>;
    }>('onBeforeSendHeaders', sent);
    if (changed.cancel) {
      await cdp.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' });
      return;
    }
    webRequest.tell('onSendHeaders', sent);
    // Stays undefined if the hook gave no headers, and then the request keeps its own. The same
    // goes for `redirectURL` above.
    const headers = changed.requestHeaders && headerList(changed.requestHeaders);
    await cdp.send('Fetch.continueRequest', { requestId, url: redirectURL, headers });
  }

  // Settles a paused request with a handler's response. What a page may read in parts goes through
  // `bodyOfAnswer`, which yields either the whole body or an address to fetch it from; anything
  // else is read to its end first, because `Fetch.fulfillRequest` takes a body only in one piece.
  async function answer(
    { requestId, request, resourceType }: Paused,
    session: Session,
    details: RequestDetails,
    response: Response,
  ): Promise<void> {
    const headers = toldHeaders(response);
    const isSameOrigin = URL.parse(request.url)?.origin === details.initiatorOrigin;
    const body = STREAMED.has(resourceType)
      ? await bodyOfAnswer(response, headers, isSameOrigin)
      : { whole: Buffer.from(await response.arrayBuffer()) };
    // The page still sees the address it asked for: a url changed in `continueRequest` isn't a
    // redirect.
    if ('from' in body) {
      await cdp.send('Fetch.continueRequest', { requestId, url: body.from });
      return;
    }
    // A missing type counts as html, in line with `toldHeaders`, which names such an answer
    // text/html.
    const isFramedPage =
      details.resourceType === 'subFrame' && /html/.test(response.headers.get('content-type') ?? 'html');
    // Latin-1 maps each byte to one character and back, so text in another encoding survives the
    // edit: "é" in UTF-8, bytes C3 A9, passes as two characters and comes out as the same two
    // bytes.
    const shown =
      isFramedPage && session.webRequest.has('onBeforeSendHeaders')
        ? Buffer.from(await withSocketsSeen(body.whole.toString('latin1'), session), 'latin1')
        : body.whole;
    await cdp.send('Fetch.fulfillRequest', {
      requestId,
      responseCode: response.status,
      responsePhrase: response.statusText || undefined,
      responseHeaders: headers,
      body: shown.toString('base64'),
    });
  }

  // Reports a response or a network error to the hooks, then lets it go on to the page. The order
  // for a response is `onHeadersReceived`, which can still cancel or change it, then
  // `onResponseStarted`, then `onCompleted`.
  async function afterResponse(paused: Paused): Promise<void> {
    const {
      requestId,
      responseHeaders = [],
      responseStatusCode: statusCode = 0,
      responseErrorReason,
    } = paused;
    const page = await pageOf(paused);
    const { webRequest } = page?.session ?? Session.defaultSession;
    if (responseErrorReason) {
      // The reason 'Failed' becomes 'net::ERR_FAILED'.
      const details = { ...describe(paused, page), error: `net::ERR_${responseErrorReason.toUpperCase()}` };
      webRequest.tell('onErrorOccurred', details);
      await cdp.send('Fetch.continueResponse', { requestId });
      return;
    }
    const headers: Record<string, string[]> = {};
    // A name that comes twice keeps both values: Set-Cookie with a and then b gives ['a', 'b'].
    // Names that differ in case stay separate.
    for (const { name, value } of responseHeaders) headers[name] = [...(headers[name] ?? []), value];
    const statusLine = `HTTP/1.1 ${statusCode} ${paused.responseStatusText ?? ''}`;
    const details: ResponseDetails = {
      ...describe(paused, page),
      statusCode,
      statusLine,
      responseHeaders: headers,
    };
    const answer = await webRequest.ask<{
      cancel: boolean;
      responseHeaders: Record<string, string | string[]>;
    }>('onHeadersReceived', details);
    if (answer.cancel) {
      await cdp.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByResponse' });
      return;
    }
    webRequest.tell('onResponseStarted', details);
    // Changed headers need the status beside them, because the protocol wants both as soon as one
    // is overridden. With neither, the response passes as it came.
    await cdp.send('Fetch.continueResponse', {
      requestId,
      ...(answer.responseHeaders && {
        responseCode: statusCode,
        responseHeaders: headerList(answer.responseHeaders),
      }),
    });
    // Told once the browser has been allowed to continue, which says nothing about the body having
    // been read.
    webRequest.tell('onCompleted', details);
  }
}

/**
 * A new frame can ask before its page has told of it. Until then its document waits, and with it a
 * window that nobody allowed: that one closes without ever having reached the network.
 */
async function pageOf({ frameId, resourceType }: Paused): Promise<WebContents | undefined> {
  // A document can wait two seconds, as its page matters for `mayNavigate`; other requests wait 25
  // ms at most, so that those without a page aren't held up. A request with no frame doesn't wait.
  const until = Date.now() + (resourceType === 'Document' ? 2_000 : 25);
  while (frameId && !WebContents.ofFrame(frameId) && Date.now() < until) await sleep(5);
  return WebContents.ofFrame(frameId);
}

/**
 * Turns { a: ['1', '2'], b: '3' } into three pairs, a twice and b once: a single value is wrapped
 * first, so both shapes flatten alike.
 */
const headerList = (headers: Record<string, string | string[]>) =>
  Object.entries(headers).flatMap(([name, values]) => [values].flat().map((value) => ({ name, value })));

/**
 * Builds what hooks are told at either stage. A document is 'mainFrame' only in the page's top
 * frame. The id is made of the digits in the request's id, so 'job-12.1' gives 121, and 0 stands
 * in where there are none.
 */
function describe(paused: Paused, page: WebContents | undefined): RequestDetails {
  const { request, resourceType, frameId } = paused;
  const isMainFrame = page?.mainFrame.id === frameId;
  const frame = page?.mainFrame.framesInSubtree.find(({ id }) => id === frameId);
  return {
    id: Number.parseInt(paused.requestId.replace(/\D/g, ''), 10) || 0,
    url: request.url,
    method: request.method,
    resourceType:
      resourceType === 'Document'
        ? isMainFrame
          ? 'mainFrame'
          : 'subFrame'
        : (TYPES[resourceType] ?? 'other'),
    webContentsId: page?.id,
    frame,
    initiatorOrigin: askerOf(request.headers, frame?.origin),
    referrer: request.headers.Referer ?? '',
    timestamp: Date.now(),
  };
}

/** A page can ask before its frame has told where it has come to, and then says itself whose it is. */
function askerOf({ Origin, Referer = '' }: Protocol.Network.Headers, told?: string): string | undefined {
  if (Origin && Origin !== 'null') return Origin;
  return told === 'null' ? (URL.parse(Referer)?.origin ?? told) : told;
}

/** What Chromium adds only in its network, which a request that the process answers never reaches. */
const ADDED_BY_NETWORK = /^(accept-encoding|connection|cookie|host|referer|sec-fetch-.*)$/i;

/**
 * Builds the standard Request that a scheme's handler gets.
 */
function toRequest({ request, resourceType }: Paused, { initiatorOrigin }: RequestDetails): Request {
  const headers = new Headers();
  for (const { name, value } of headerList(request.headers)) {
    if (!ADDED_BY_NETWORK.test(name)) headers.append(name, value);
  }
  // The Request constructor throws if a GET or HEAD has a body.
  const sends = request.method !== 'GET' && request.method !== 'HEAD';
  // Only a form that is sent names where it comes from.
  if (resourceType !== 'Document' || !sends || headers.get('origin') === 'null') headers.delete('origin');
  // The body arrives as base64 parts, which are decoded one by one and joined as bytes.
  const parts = (request.postDataEntries ?? []).map(({ bytes }) => Buffer.from(bytes ?? '', 'base64'));
  const asked = new Request(request.url, {
    method: request.method,
    headers,
    referrer: request.headers.Referer ?? '',
    body: sends && parts.length > 0 ? Buffer.concat(parts) : undefined,
  });
  // Request has no field for this, so the handler finds it as an extra property.
  return Object.assign(asked, { initiatorOrigin });
}

/** Cookies of such an answer are ignored, and without a type it is a page. */
function toldHeaders({ headers }: Response): { name: string; value: string }[] {
  // A copy, so the response keeps its headers. Headers yields names in lower case, which is why
  // the lower-case names below match.
  const told = new Map(headers);
  // The body is no longer packed, whatever its first sender did.
  for (const name of ['content-encoding', 'content-length', 'set-cookie']) told.delete(name);
  if (!told.has('content-type')) told.set('content-type', 'text/html');
  return [...told].map(([name, value]) => ({ name, value }));
}
