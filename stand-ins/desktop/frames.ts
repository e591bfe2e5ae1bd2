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
  /** The script context in which the page's own scripts run. */
  contextId: number | undefined;
  readonly id: string;
  readonly parent: Frame | null;
  readonly frames: Frame[] = [];
  readonly #session: CdpSession;

  constructor(id: string, parent: Frame | null, session: CdpSession) {
    this.id = id;
    this.parent = parent;
    this.#session = session;
    parent?.frames.push(this);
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
