import type { InSnakeCase } from '@/common/records/schema';

/** These every row has, and the store writes. */
export interface Stamped {
  id: string;
  created_at: string;
  updated_at: string;
}

/** The names that a record has, also where any other may stand beside them. */
export type NamesOf<T> = keyof { [Name in keyof T as string extends Name ? never : Name]: true } & string;

/** A row leaves nothing out: a text that isn't there is null. */
export type InRow<T> = Exclude<T, undefined> | (string | undefined extends T ? null : never);

/** A row with the fields of a record, but for those that are worked out or kept otherwise. */
export type Kept<T, Left extends keyof T = never> = Stamped & {
  [Name in Exclude<NamesOf<T>, Left> as Exclude<InSnakeCase<Name>, keyof Stamped>]: InRow<T[Name]>;
};
