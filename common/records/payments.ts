import { dictionary, flag, type Read, record, withDefault, wordOf } from './schema';

const PaymentEnvironment = record({ mode: wordOf('test', 'live'), ready: flag() });

/** Where a project's apps take real charges, and where none in which money moves. */
export const PaymentOverview = record({ environments: withDefault(dictionary(PaymentEnvironment), {}) });

export type PaymentEnvironment = Read<typeof PaymentEnvironment>;
export type PaymentMode = PaymentEnvironment['mode'];
