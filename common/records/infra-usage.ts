import { flag, id, listIn, numeric, type Read, record, text, textOr } from './schema';

/** What a project's apps take up in the cloud. */
export const InfraUsage = record({
  items: listIn(record({ key: id(), value: numeric(), unit: textOr(''), at: text(), live: flag() })),
});

export type InfraUsage = Read<typeof InfraUsage>;
