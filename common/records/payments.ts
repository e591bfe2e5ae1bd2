import { dictionary, flag, type Read, record, texts, withDefault, wordOf } from './schema';

const PaymentEnvironment = record({ mode: wordOf('test', 'live'), ready: flag() });

/** Where a project's apps take real charges, and where none in which money moves. */
export const PaymentOverview = record({ environments: withDefault(dictionary(PaymentEnvironment), {}) });

/** The account at the payment service. */
export const PaymentAccount = record({ charges_enabled: flag() });

export const PaymentModeChange = record({ warnings: texts() });

export type PaymentEnvironment = Read<typeof PaymentEnvironment>;
export type PaymentMode = PaymentEnvironment['mode'];
export type PaymentOverview = Read<typeof PaymentOverview>;
export type PaymentAccount = Read<typeof PaymentAccount>;
export type PaymentModeChange = Read<typeof PaymentModeChange>;
