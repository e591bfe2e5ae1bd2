import type { WebFrameMain } from 'electron';
import type { CdpSession } from './cdp';

/** A page's frame as the process sees it. */
export class Frame
  implements Pick<WebFrameMain, 'url' | 'origin' | 'name' | 'detached' | 'isDestroyed' | 'executeJavaScript'>
{
  url = 'about:blank';
  origin = 'null';
  name = '';
  detached = false;
  #contextId: number | undefined;
  /** The process that it has to itself and its own frames, where its site differs from its parent's. */
  #own: CdpSession | undefined;
  readonly id: string;
  readonly parent: Frame | null;
  readonly frames: Frame[] = [];
  /** The process of its parent, or the page's. */
  readonly #session: CdpSession;

  constructor(id: string, parent: Frame | null, session: CdpSession) {
    this.id = id;
    this.parent = parent;
    this.#session = session;
    parent?.frames.push(this);
  }

  /** The script context in which the page's own scripts run. */
  get contextId(): number | undefined {
    return this.#contextId;
  }

  runsIn(session: CdpSession, contextId: number): void {
    if (session === this.#session) this.#contextId = contextId;
  }

  /** A frame changes its process when it goes from one site to another. */
  movedTo(session: CdpSession): void {
    this.#own = session === this.#session ? undefined : session;
  }

  left(session: CdpSession): void {
    if (session === this.#own) this.#own = undefined;
  }

  /** Told by the browser, for a frame with a process of its own: any other tells of itself in time. */
  arrivedAt(url: string): void {
    if (this.#own && url) this.url = url;
  }

  get top(): Frame {
    return this.parent?.top ?? this;
  }

  get framesInSubtree(): Frame[] {
    return [this, ...this.frames.flatMap((frame) => frame.framesInSubtree)];
  }

  isDestroyed(): boolean {
    return this.detached;
  }

  detach(): void {
    for (const frame of this.framesInSubtree) frame.detached = true;
    const siblings = this.parent?.frames ?? [];
    const place = siblings.indexOf(this);
    if (place >= 0) siblings.splice(place, 1);
  }

  async executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    const contextId = this.#own ? undefined : this.#contextId;
    // Without a context it would run in the first frame of the process.
    if (this.parent && !this.#own && contextId === undefined) throw new Error('The frame has no page yet.');
    const { result, exceptionDetails } = await (this.#own ?? this.#session).send('Runtime.evaluate', {
      expression: code,
      contextId,
      userGesture,
      awaitPromise: true,
      returnByValue: true,
    });
    if (exceptionDetails) {
      const { exception, text } = exceptionDetails;
      throw new Error(exception?.description ?? String(exception?.value ?? text));
    }
    return result.value;
  }
}
