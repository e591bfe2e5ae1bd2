import { createHash } from 'node:crypto';
import type { CapabilityRequest } from '@/common/bridge/bridge-types';
import { getHumanDescription } from '@/common/bridge/request-description.pure';
import { isRecord } from '@/common/daemon/json.pure';
import type { Approvals } from '@/quarn/daemon/server/approvals';
import { isBoxOpen } from '@/system/hands-off';
import { showBox, showNotice } from './capabilities/platform/desktop-services';

const DIALOG_TIMEOUT_MS = 90_000;

/** The box stays when its time is over, and whoever presses "Allow" then would wait for something to happen. */
const TOO_LATE = {
  title: 'This came too late',
  body: 'The request had waited 90 seconds for an answer, so nothing was done. The agent can ask again.',
  urgency: 'normal',
} as const;

const BUTTONS = ['Deny', 'Allow Once', 'Allow Always'];
const DECISIONS = ['deny', 'allow_once', 'allow_always'] as const;
export type BridgeDecision = (typeof DECISIONS)[number];

/** Asks the owner, in a box of the system, before a command of the cloud runs. Only a clear yes is a yes. */
export class BridgeApprovals {
  /** What needs no question any more: exactly these requests, never a whole kind of them. */
  private rules = new Set<string>();

  constructor(private readonly ofDaemon: Pick<Approvals, 'listPendingApprovals'>) {}

  /** `everyTime` is for an owner who wants to be asked whatever they have allowed before. */
  async ask(
    request: CapabilityRequest,
    everyTime = false,
    notes: readonly string[] = [],
  ): Promise<BridgeDecision> {
    if (!everyTime && this.isAlwaysAllowed(request)) return 'allow_once';
    let isOver = false;
    let timer: NodeJS.Timeout | undefined;
    const deadline = new Promise<BridgeDecision>((done) => {
      timer = setTimeout(() => {
        isOver = true;
        done('deny');
      }, DIALOG_TIMEOUT_MS);
    });
    const answer = this.showQuestion(request, everyTime, notes);
    void answer.then((decision) => isOver && decision !== 'deny' && showNotice(TOO_LATE));
    return Promise.race([answer, deadline]).finally(() => clearTimeout(timer));
  }

  /** Whether the owner is being asked something now, by whoever. */
  isAsking(): boolean {
    return isBoxOpen() || this.ofDaemon.listPendingApprovals().length > 0;
  }

  isAlwaysAllowed(request: CapabilityRequest): boolean {
    const key = ruleKey(request);
    return this.rules.has(key) || this.rules.has(shortKey(key));
  }

  /** Replaces the rules there are. */
  loadAlwaysAllowRules(keys: readonly string[]): void {
    this.rules.clear();
    for (const key of keys) this.rules.add(key);
  }

  getAlwaysAllowRules(): string[] {
    return [...this.rules];
  }

  /** For another owner. What a box that still stands there is answered with counts for the one it was put to. */
  clearAlwaysAllowRules(): void {
    this.rules = new Set();
  }

  /** The box stays after the deadline. A late "Allow Always" then counts for the next such request. */
  private async showQuestion(
    request: CapabilityRequest,
    everyTime: boolean,
    notes: readonly string[],
  ): Promise<BridgeDecision> {
    const askedFor = this.rules;
    try {
      const button = await showBox({
        type: 'warning',
        title: 'Bridge Capability Request',
        message: 'A remote agent wants to perform an action:',
        detail: [
          getHumanDescription(request, undefined, process.platform === 'win32'),
          ...notes,
          `Capability: ${request.capability}.${request.method}`,
          'Do you want to allow this action?',
        ].join('\n\n'),
        buttons: everyTime ? BUTTONS.slice(0, 2) : BUTTONS,
        defaultId: 0,
        cancelId: 0,
        noLink: true,
      });
      const decision = DECISIONS[button] ?? 'deny';
      if (decision === 'allow_always') askedFor.add(ruleKey(request));
      return decision;
    } catch (error) {
      console.error('[bridge-approval] dialog failed:', error);
      return 'deny';
    }
  }
}

/**
 * One key for each request with all its parameters. The whole digest counts: two commands that share the beginning of
 * one can be computed, and the harmless one would then be allowed for both.
 */
function ruleKey({ capability, method, params }: CapabilityRequest): string {
  return `${capability}.${method}:${createHash('sha256').update(stableStringify(params)).digest('hex')}`;
}

/** The form in which the owner can write a rule into the configuration. */
const shortKey = (key: string) => key.slice(0, key.lastIndexOf(':') + 1 + 16);

const stableStringify = (value: unknown) =>
  JSON.stringify(value, (_, part: unknown) =>
    isRecord(part)
      ? Object.fromEntries(Object.entries(part).sort(([a], [b]) => (a < b ? -1 : Number(a > b))))
      : part,
  );
