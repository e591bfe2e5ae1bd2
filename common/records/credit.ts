import { id, listIn, numeric, type Read, record, text, textOr } from './schema';

/** What was taken from an organization's credit, or added to it. */
export const CreditRow = record({
  id: id(),
  task_id: text(),
  remark: text(),
  created_at: textOr(''),
  credit_amount: numeric(),
});

/** All that one task has cost. */
export const TaskCharges = record({
  charges: listIn(record({ id: id(), created_at: textOr(''), credit_amount: numeric(), status: textOr('') })),
});

export type TaskCharges = Read<typeof TaskCharges>;
export type CreditRow = Read<typeof CreditRow>;
