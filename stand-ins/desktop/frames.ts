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
  readonly id: string;
  readonly parent: Frame | null;
  readonly frames: Frame[] = [];
  #session: CdpSession;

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

  /** A frame changes its process when it goes from one site to another. */
  runsIn(session: CdpSession, contextId: number): void {
    this.#session = session;
    this.#contextId = contextId;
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
    this.detached = true;
    for (const frame of this.frames) frame.detach();
    const siblings = this.parent?.frames;
    siblings?.splice(siblings.indexOf(this), 1);
  }

  async executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    const { result, exceptionDetails } = await this.#session.send('Runtime.evaluate', {
      expression: code,
      contextId: this.contextId,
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
