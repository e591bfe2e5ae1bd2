import {
  either,
  id,
  listIn,
  listOf,
  maybe,
  numeric,
  type Read,
  record,
  shaped,
  text,
  textOr,
} from './schema';

/** What an organization's agents can still spend. */
export const CreditBalance = record({ available_credit: numeric() });

/** How much of it a project has used, and what is left. */
export const ProjectUsage = record({ credits: maybe(record({ used: numeric(), available: numeric() })) });

/** What was taken from an organization's credit, or added to it. */
export const CreditRow = record({
  id: id(),
  task_id: text(),
  remark: text(),
  created_at: textOr(''),
  credit_amount: numeric(),
});

/** Some of an organization's charges or top-ups, and how many there are. Older answers are the bare list. */
export const CreditPage = either(
  shaped(listOf(CreditRow), (rows) => ({ rows, total: rows.length })),
  shaped(record({ data: listIn(CreditRow), total: numeric() }), ({ data, total }) => ({
    rows: data,
    total: total ?? data.length,
  })),
);

/** All that one task has cost. */
export const TaskCharges = record({
  charges: listIn(record({ id: id(), created_at: textOr(''), credit_amount: numeric(), status: textOr('') })),
});

export type CreditBalance = Read<typeof CreditBalance>;
export type ProjectUsage = Read<typeof ProjectUsage>;
export type CreditPage = Read<typeof CreditPage>;
export type TaskCharges = Read<typeof TaskCharges>;
export type CreditRow = Read<typeof CreditRow>;
