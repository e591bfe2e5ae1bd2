import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { messageOf } from '@/common/text/error-message.pure';
import { killTree } from './child-registry';

/**
 * Work of a program that takes longer than anybody waits for an answer, such as a build: it is started, asked about
 * while it runs, and can be cancelled. Jobs live as long as the app; whoever shows their output redacts it.
 */
export interface ChildJob {
  id: string;
  /** The first state after `running` is the last one. */
  status: 'running' | 'succeeded' | 'failed' | 'cancelled';
  startedAt: string;
  finishedAt?: string;
  /** The end of what the program said, on both its outputs. */
  output: string;
  /** Null until it has ended, and when a signal ended it. */
  exitCode: number | null;
  /** Why it failed, as a sentence for the owner. */
  error?: string;
}

export interface JobOptions<Job> {
  /** Such as `() => startProcess(…)` or `() => startNpx(…)`. */
  start(): ChildProcessWithoutNullStreams;
  /** How much of the end of its output is kept, in characters. */
  maxChars: number;
  limit?: { ms: number; error: string };
  onOutput?(text: string, job: Job): void;
  /**
   * Judges a program that has ended by itself, and may add to the job what it made: a sentence means that it failed.
   * Without this, its exit code decides.
   */
  judge?(job: Job): string | undefined | Promise<string | undefined>;
  /** Called when the job has started and when its last state is known. */
  onChange?(job: Job): void;
}

/** How long the last words of a program are waited for when something it left running keeps them from ending. */
const LAST_WORDS_MS = 1_000;

/** The jobs of one kind. `Details` are what the kind knows of each beyond its run. */
export function createJobStore<Details extends object>() {
  type Job = ChildJob & Details;
  const jobs = new Map<string, Job>();
  const running = new Map<string, { child: ChildProcessWithoutNullStreams; end: (last: Ending) => void }>();

  /** Never throws: a program that can't be started gives a failed job. */
  function startJob(details: Details, options: JobOptions<Job>): Job {
    const job: Job = {
      ...details,
      id: randomUUID(),
      status: 'running',
      startedAt: new Date().toISOString(),
      output: '',
      exitCode: null,
    };
    jobs.set(job.id, job);
    const end = (last: Ending) => {
      if (job.status !== 'running') return;
      Object.assign(job, last, { finishedAt: new Date().toISOString() });
      clearTimeout(timer);
      options.onChange?.(job);
    };
    let timer: NodeJS.Timeout | undefined;
    let child: ChildProcessWithoutNullStreams;
    try {
      child = options.start();
    } catch (error) {
      end({ status: 'failed', error: messageOf(error) });
      return job;
    }
    running.set(job.id, { child, end });
    options.onChange?.(job);

    const { limit } = options;
    if (limit)
      timer = setTimeout(() => {
        end({ status: 'failed', error: limit.error });
        void killTree(child);
      }, limit.ms).unref();

    const take = (text: string) => {
      job.output = (job.output + text).slice(-options.maxChars);
      options.onOutput?.(text, job);
    };
    for (const stream of [child.stdout, child.stderr])
      stream
        .setEncoding('utf8')
        .on('data', take)
        .on('error', () => {});
    // Nobody can answer a question: a program that asks one fails instead of waiting.
    child.stdin.on('error', () => {}).end();

    let over = false;
    const leave = async (code: number | null, error?: Error) => {
      if (over) return;
      over = true;
      job.exitCode = code;
      running.delete(job.id);
      if (error) take(`${job.output && '\n'}${error.message}`);
      if (job.status !== 'running') return;
      const problem = error?.message ?? (await judge(job, options.judge));
      end(problem === undefined ? { status: 'succeeded' } : { status: 'failed', error: problem });
    };
    child.once('error', (error) => void leave(null, error));
    child.once('exit', (code) => setTimeout(() => void leave(code), LAST_WORDS_MS).unref());
    child.once('close', (code) => void leave(code));
    return job;
  }

  /** Ends a job with all it has started. False when there is none that runs. */
  function cancelJob(id: string): boolean {
    const found = running.get(id);
    if (!found || jobs.get(id)?.status !== 'running') return false;
    found.end({ status: 'cancelled' });
    void killTree(found.child);
    return true;
  }

  return {
    startJob,
    cancelJob,
    getJob: (id: string) => jobs.get(id),
    /** The newest first. */
    listJobs: () => [...jobs.values()].reverse(),
    /** Whether its program still runs. A cancelled one needs a moment to end. */
    isAlive: (id: string) => running.has(id),
    forgetJob: (id: string) => !running.has(id) && jobs.delete(id),
  };
}

type Ending = Pick<ChildJob, 'status' | 'error'>;

async function judge<Job extends ChildJob>(job: Job, own: JobOptions<Job>['judge']) {
  if (!own) return job.exitCode === 0 ? undefined : `It ended with exit code ${job.exitCode ?? 'unknown'}.`;
  try {
    return await own(job);
  } catch (error) {
    return messageOf(error);
  }
}
