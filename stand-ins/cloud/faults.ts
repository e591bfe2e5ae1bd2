import { randomUUID } from 'node:crypto';

/** An answer that a test puts in a route's place, to see how callers take it. */
export interface Fault {
  id: string;
  method?: string;
  /** The path, with `*` for any text. */
  path: string;
  status?: number;
  body?: unknown;
  delayMs?: number;
  /** Cuts the connection instead of answering. */
  drop?: boolean;
  /** Carries the request out all the same: only its sender doesn't learn of it. */
  carriesOut?: boolean;
  /** How many requests it meets; all, when absent. */
  times?: number;
}

const literal = (text: string) => text.replace(/[.+?^${}()|[\]\\]/g, '\\$&');

export class Faults {
  private list: Fault[] = [];

  add(fault: Omit<Fault, 'id'>): Fault {
    const made = { ...fault, id: randomUUID() };
    this.list.push(made);
    return made;
  }

  /** The first fault that meets this request, which then counts as used once more. */
  take(method: string, path: string): Fault | undefined {
    const found = this.list.find(
      (fault) =>
        (!fault.method || fault.method.toUpperCase() === method) &&
        new RegExp(`^${fault.path.split('*').map(literal).join('.*')}$`).test(path),
    );
    if (found?.times !== undefined && --found.times <= 0) this.remove(found.id);
    return found;
  }

  remove(id?: string): number {
    const before = this.list.length;
    this.list = id ? this.list.filter((fault) => fault.id !== id) : [];
    return before - this.list.length;
  }
}
