/*
 * Holds the word lists an order's fields choose from and turns such lists into value-and-label
 * pairs, with labels written by inWords.
 */
import { inWords } from '@/src/components/records/cell-format.pure';

export const ORDER_TYPES = ['online', 'in_person', 'phone', 'wholesale'];
export const ORDER_STATUSES = ['pending', 'confirmed', 'processing', 'shipped', 'completed', 'cancelled'];
export const PAYMENT_STATUSES = ['pending', 'partially_paid', 'paid', 'refunded', 'failed'];

export const asChoices = (words: readonly string[]) =>
  words.map((value) => ({ value, label: inWords(value) }));
