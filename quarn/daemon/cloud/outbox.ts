import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { recordOf } from '@/common/daemon/json.pure';
import {
  anything,
  count,
  dictionary,
  id,
  optional,
  optionalText,
  type Read,
  readAs,
  record,
  text,
  textOr,
  withDefault,
} from '@/common/records/schema';
import { messageOf } from '@/common/text/error-message.pure';
import { byCloudClock, findArrived, idIn } from './arrival.pure';
import { Journal, readJournals } from './journal';
import {
  asSent,
  type UpstreamLike,
  type UpstreamOrder,
  type UpstreamRequest,
  type UpstreamResult,
} from './upstream';
import { type Handed, Waiting } from './waiting';

/** The requests of one delivery. All of them may be made again, also by the next start of the app. */
export interface Road {
  call: UpstreamLike['call'];
  /** For what makes a new record: one that may have arrived already is looked for first. */
  create(request: UpstreamOrder, look?: Look): Promise<UpstreamResult>;
  /** Whether the cloud couldn't take it when that was last tried: other computers may be trying at the same moments. */
  hadToWait(): boolean;
}

interface Look {
  /** The path of the list in which such records stand, when that isn't the request's own. */
  list?: string;
  /** What the list shows of it, where that differs from what was sent. */
  shown?: unknown;
  /** Rather not at all than twice. */
  isOnce?: boolean;
}

export type Delivery = (data: never, road: Road) => Promise<UpstreamResult>;

/** All that can be handed over, by the kinds that stand in files. */
export const deliveries = new Map<string, Delivery>();

export interface HandOverOptions {
  /** Its sender waits for the answer and tells the owner himself why it was refused. */
  isAsked?: boolean;
}

/** What is to be done, as it stands in the file. */
const Errand = record({
  /** Stands for the id of its record until there is one. */
  name: id(),
  /** By which of the deliveries. */
  kind: id(),
  lane: textOr(''),
  /** Who was signed in: it goes out in nobody else's name. */
  account: textOr(''),
  /** Milliseconds since 1970. */
  at: count(),
  /** The last record of its list that was known then. */
  after: optionalText(),
  data: anything(),
});
type Errand = Read<typeof Errand>;

/**
 * The other lines of the file: what came of an errand, until when one may still arrive that was sent, and the last known
 * record of lists by their paths.
 */
const Outcome = record({
  done: optionalText(),
  record: text(),
  sent: optionalText(),
  until: optional(count()),
  latest: optional(withDefault(dictionary(id()), {})),
});
type Outcome = Partial<Read<typeof Outcome>>;

interface Lane {
  waiting: Waiting[];
  isStuck: boolean;
}

/** What waits for somebody who isn't signed in holds up nobody else. */
const laneOf = ({ lane, account }: Pick<Errand, 'lane' | 'account'>) => `${lane} of ${account}`;

const QUESTION_MS = 30_000;
/** Nobody waits for these requests, and a cloud that is slow takes them in the end. */
const REQUEST_MS = 2 * 60_000;
/** Where an answer fails to come for so long, the cloud may still be at work on what it was sent. */
const LATE_MS = 10_000;
const ARRIVES_WITHIN_MS = 2 * 60_000;
const FIRST_PAUSE_MS = 500;
const LONGEST_PAUSE_MS = 30_000;
/** Asking costs nothing where nobody hears it, and whoever is connected again wants to read on. */
const LONGEST_PAUSE_OUT_OF_REACH_MS = 5_000;
const NAME_IN_TEXT = /record~[\da-f-]{36}/g;
/** The same, also as a whole text. */
const NAME = /"(record~[\da-f-]{36})"|record~[\da-f-]{36}/g;

/** The cloud will take it later: it is busy, out of reach, or waits for a new sign-in. */
const LATER: ReadonlySet<number> = new Set([401, 423, 429, 502, 503, 504]);
/** How often something is tried that makes the cloud stumble: mostly that passes, but it may be the thing itself. */
const TRIES_AFTER_FAULT = 5;

type Refused = Extract<UpstreamResult, { ok: false }>;

export const mustWait = ({ ok, status }: UpstreamResult): boolean => !ok && LATER.has(status);

const refusal = (status: number, errorMessage: string): UpstreamResult => ({
  ok: false,
  status,
  errorCode: 'upstream_error',
  errorMessage,
});
const failed = (error: unknown) => refusal(500, messageOf(error));
const NOT_THERE_YET = refusal(503, 'The cloud may still be at work on it.');
const NEVER_ANSWERED = refusal(408, 'it wasn’t answered in time.');
const onItsWay = ({ name, mayArriveUntil }: Waiting): string =>
  JSON.stringify({ sent: name, until: mayArriveUntil } satisfies Outcome);
/** Its part of the app isn't loaded yet, or a newer version has left it. */
const UNKNOWN = refusal(503, "This version of Brimlet can't send it.");

/**
 * What must reach the cloud, however long that takes and whatever becomes of the app meanwhile. It stands in a private
 * file until the cloud has taken it, goes out in the order of its lane, and never twice. Nobody waits for a cloud that is
 * busy or away.
 */
export class Outbox {
  private readonly toldRefusals = new Set<string>();
  private journal?: Journal;
  private readonly lanes = new Map<string, Lane>();
  /** Records that somebody knows by name. */
  private readonly named = new Map<string, { record?: string | null; taken?: Promise<unknown> }>();
  /** Who was signed in last. */
  private owner?: string;
  private readonly latest: NonNullable<Outcome['latest']> = {};
  /** What an earlier start has left. */
  private inherited: { account: string; taken: Promise<unknown> }[] = [];

  constructor(
    private readonly upstream: UpstreamLike,
    /** Hears why the cloud will never take something: once for each reason, however much it refuses. */
    private readonly onRefused?: (reason: string) => void,
    /** Takes out what may not leave this computer. Everything passes through it, whoever hands it over. */
    private readonly masked: <T>(told: T) => T = (told) => told,
  ) {}

  handOver(kind: string, lane: string, given: unknown, { isAsked = false }: HandOverOptions = {}): Handed {
    const data = this.masked(given);
    // A sign-in that ran out is renewed while the agents of its owner work on.
    const account = this.account() ?? this.owner;
    this.owner = account;
    const name = `record~${randomUUID()}`;
    const { path, list = path } = recordOf(data);
    const after = this.latest[String(list)];
    const waiting = this.waitingOf({ name, kind, lane, account: account ?? '', at: Date.now(), after, data });
    waiting.isAsked = isAsked;
    if (account === undefined) waiting.finish(refusal(401, 'Nobody is signed in to Brimlet.'));
    else {
      waiting.kept = this.journal?.add(waiting.line);
      this.queue(laneOf({ lane, account }), waiting);
    }
    return waiting;
  }

  /** Keeps everything in this folder from now on, and goes on with what is there unless another app does. */
  async open(folder: string, { isAlone }: { isAlone: boolean }): Promise<void> {
    const left = await readJournals(folder);
    this.journal = new Journal(folder, `${Date.now()}-${randomUUID()}`);
    if (isAlone) this.inherit(left.lines);
    await this.journal.replace(() => this.lines());
    if (isAlone) await left.remove();
  }

  /** Resolves when the cloud has all that an earlier start had left for whoever is signed in. */
  async caughtUp(): Promise<true> {
    const account = this.account();
    await Promise.all(this.inherited.filter((one) => one.account === account).map(({ taken }) => taken));
    return true;
  }

  /** Whether the cloud still has to take something of a lane. */
  isWaiting(lane: string): boolean {
    return this.ownLane(lane) !== undefined;
  }

  /** Resolves when the cloud has all that was handed over for a lane until now. */
  async taken(lane: string): Promise<void> {
    await this.ownLane(lane)?.waiting.at(-1)?.taken;
  }

  /** Resolves when all that was handed over is safe on the disk. */
  kept = async (): Promise<void> => this.journal?.kept();

  private ownLane(lane: string): Lane | undefined {
    return this.lanes.get(laneOf({ lane, account: this.account() ?? this.owner ?? '' }));
  }

  private account(): string | undefined {
    return this.upstream.account ? this.upstream.account() : '';
  }

  private waitingOf(errand: Errand): Waiting {
    const line = this.fillIn(asSent(errand));
    return new Waiting(errand.name, line, (waiting) => this.named.set(errand.name, waiting));
  }

  private queue(name: string, waiting: Waiting): void {
    const known = this.lanes.get(name);
    const lane = known ?? { waiting: [], isStuck: false };
    lane.waiting.push(waiting);
    if (lane.isStuck) waiting.waitNoLonger();
    if (known) return;
    this.lanes.set(name, lane);
    void this.work(name, lane);
  }

  private async work(name: string, lane: Lane): Promise<void> {
    for (let next = lane.waiting[0]; next; next = lane.waiting[0]) {
      await next.kept;
      const result = await this.deliver(next, lane);
      if (!result.ok && !(next.isAsked && next.isAwaited)) this.tellRefusal(name, result);
      lane.waiting.shift();
      if (lane.waiting.length === 0) this.lanes.delete(name);
      next.finish(result);
      this.strikeOff(next);
    }
  }

  private tellRefusal(lane: string, { status, errorMessage: reason }: Refused): void {
    const refusal = `${lane}: ${reason}`;
    if (this.toldRefusals.has(refusal)) return;
    this.toldRefusals.add(refusal);
    console.warn(`[Brimlet Code] The cloud refused a record of ${refusal}`);
    // What it belonged to has been deleted meanwhile: nobody will look for it.
    if (status !== 404 && status !== 410) this.onRefused?.(reason);
  }

  /** Tries until the cloud has taken it or refuses it for good. */
  private async deliver(waiting: Waiting, lane: Lane): Promise<UpstreamResult> {
    const others = (waiting.line.match(NAME_IN_TEXT) ?? []).filter((name) => name !== waiting.name);
    for (const name of others) await this.named.get(name)?.taken;
    const errand: Errand = JSON.parse(this.fillIn(waiting.line));
    const road = this.roadOf(errand, waiting, lane);
    for (let faults = 0, pause = FIRST_PAUSE_MS; ; ) {
      const delivery = deliveries.get(errand.kind);
      const result = (await delivery?.(errand.data as never, road).catch(failed)) ?? UNKNOWN;
      if (result.status === 500) faults++;
      lane.isStuck =
        mustWait(result) ||
        (result.status === 500 && (faults < TRIES_AFTER_FAULT || (await this.isDown(errand.account))));
      if (!lane.isStuck) return result;
      for (const one of lane.waiting) one.waitNoLonger();
      await sleep((!result.ok && result.retryAfterMs) || pause, undefined, { ref: false });
      // Whoever comes back looks at once at what it tells. Until then, nothing of it reaches the cloud.
      const isOutOfReach = result.errorCode === 'not_connected';
      const longest = isOutOfReach ? LONGEST_PAUSE_OUT_OF_REACH_MS : LONGEST_PAUSE_MS;
      pause = this.account() === errand.account ? Math.min(pause * 2, longest) : FIRST_PAUSE_MS;
    }
  }

  /** Whether the cloud fails at a simple question as well, and not only at what it was sent. */
  private async isDown(account: string): Promise<boolean> {
    const signal = AbortSignal.timeout(QUESTION_MS);
    const answer = await this.upstream.call({ path: '/whoami', account, signal });
    return mustWait(answer) || answer.status === 500;
  }

  private roadOf({ account, at, after }: Errand, waiting: Waiting, lane: Lane): Road {
    const call: Road['call'] = async <T>(request: UpstreamRequest<T>) => {
      const isOrder = request.changes !== undefined;
      const begun = Date.now();
      const signal = AbortSignal.timeout(isOrder ? REQUEST_MS : QUESTION_MS);
      const result = await this.upstream.call<T>({ ...request, account, signal });
      // Nobody has answered: neither the cloud nor, for a connection that broke, anything on the way.
      const isUnanswered = result.status === 502 || result.status === 504;
      const isLate = isUnanswered && Date.now() - begun >= LATE_MS;
      if (isOrder) waiting.mayArriveUntil = isLate ? Date.now() + ARRIVES_WITHIN_MS : 0;
      if (isOrder && !result.ok && result.status >= 500) waiting.isInDoubt = true;
      return result;
    };
    const create: Road['create'] = async (
      request,
      { list: path = request.path, shown = request.body, isOnce = false } = {},
    ) => {
      let result: UpstreamResult | undefined;
      if (waiting.isInDoubt) {
        const { absolute, base, query } = request;
        const list = await call({ path, absolute, base, query });
        if (mustWait(list) || list.status === 500) return list;
        const since = list.ok ? byCloudClock(at, list) : at;
        const data = findArrived(list.data, shown, { after: this.latest[path] ?? after, since });
        if (data) result = { ok: true, status: 200, data };
        else if (Date.now() < waiting.mayArriveUntil) return NOT_THERE_YET;
        else if (isOnce && waiting.mayArriveUntil > 0) return NEVER_ANSWERED;
        // What comes after it in its lane was never sent either.
        else for (const one of lane.waiting) one.isInDoubt = false;
      }
      result ??= await this.send(waiting, () => call({ ...request, method: 'POST' }));
      const id = result.ok && idIn(result.data);
      if (id) {
        this.latest[path] = id;
        waiting.list = path;
      }
      return result;
    };
    return { call, create, hadToWait: () => lane.isStuck };
  }

  /** The file says so while it is on its way: should the app end meanwhile, its next start looks out for it. */
  private async send(waiting: Waiting, call: () => Promise<UpstreamResult>): Promise<UpstreamResult> {
    waiting.mayArriveUntil = Date.now() + ARRIVES_WITHIN_MS;
    await this.journal?.add(onItsWay(waiting));
    const result = await call();
    if (!result.ok) void this.journal?.add(onItsWay(waiting));
    return result;
  }

  /** Puts in the ids of the records that are named. One that was never taken has none. */
  private fillIn(line: string): string {
    return line.replace(NAME, (found, whole?: string) => {
      const record = this.named.get(whole ?? found)?.record;
      if (record === undefined) return found;
      if (whole) return JSON.stringify(record);
      return record === null ? found : encodeURIComponent(record);
    });
  }

  /** The file goes with the last thing in it. */
  private strikeOff({ name, record, list }: Waiting): void {
    if (this.named.has(name)) this.named.set(name, { record });
    const { journal } = this;
    if (this.lanes.size === 0 || journal?.isFull()) void journal?.replace(() => this.lines());
    else {
      const latest = list && record ? { [list]: record } : undefined;
      void journal?.add(JSON.stringify({ done: name, record, latest } satisfies Outcome));
    }
  }

  private lines(): string[] {
    if (this.lanes.size === 0) return [];
    const waiting = [...this.lanes.values()].flatMap((lane) => lane.waiting);
    const { latest } = this;
    const sent = waiting.filter(({ mayArriveUntil }) => mayArriveUntil > 0);
    return [
      JSON.stringify({ latest } satisfies Outcome),
      ...waiting.map(({ line }) => this.fillIn(line)),
      ...sent.map(onItsWay),
    ];
  }

  /** Goes on with what the lines of earlier starts leave to be done. */
  private inherit(lines: readonly unknown[]): void {
    const errands = new Map<string, Errand>();
    const arrivals = new Map<string, number>();
    for (const line of lines) {
      const errand = readAs(Errand, line);
      if (errand) errands.set(errand.name, errand);
      else {
        const { done, record = null, latest, sent, until = 0 }: Outcome = readAs(Outcome, line) ?? {};
        if (sent) arrivals.set(sent, until);
        Object.assign(this.latest, latest);
        if (done && errands.delete(done)) this.named.set(done, { record });
      }
    }
    for (const errand of errands.values()) {
      const waiting = this.waitingOf(errand);
      waiting.isInDoubt = true;
      // The clock may have been set back since.
      const soon = Date.now() + ARRIVES_WITHIN_MS;
      waiting.mayArriveUntil = Math.min(arrivals.get(errand.name) ?? 0, soon);
      waiting.waitNoLonger();
      // Those that follow may name it.
      waiting.id();
      this.inherited.push({ account: errand.account, taken: waiting.taken });
      this.queue(laneOf(errand), waiting);
    }
  }
}
