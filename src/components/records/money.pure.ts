import { decimalMark, toNumberText, withoutGaps, withPlainDigits } from '@/common/text/number-text.pure';

/**
 * Amounts are whole hundredths of their currency wherever they are kept, sent or added up. Only here do they become
 * text, or come from it, and then digit by digit: a fraction of a number would lose a cent now and then.
 */
const AMOUNT = /^([+-]?)(\d*)(?:[.,](\d{0,2}))?$/;
/** Thousands and hundredths behind marks of their own, as this app writes them, too: "1.234,56" and "1,234.56". */
const GROUPED = /^[+-]?\d{1,3}([.,])\d{3}(?:\1\d{3})*(?!\1)[.,]\d{2}$/;

/** Thousands alone. "0,125" has none. */
const THOUSANDS = /^[+-]?[1-9]\d{0,2}([.,])\d{3}(?:\1\d{3})*$/;

/** Whether "1,250" is a thousand: of yen, which nobody writes with hundredths, and where the computer writes thousands so. */
function isThousands(text: string, currency: string): boolean {
  const mark = THOUSANDS.exec(text)?.[1];
  return mark !== undefined && (mark !== decimalMark() || isWhole(currency));
}

function isWhole(currency: string): boolean {
  const code = currency.trim();
  if (!/^[a-z]{3}$/i.test(code)) return false;
  const format = new Intl.NumberFormat('en', { style: 'currency', currency: code });
  return format.resolvedOptions().maximumFractionDigits === 0;
}

/** What stands beside an amount of a currency: here, in its own country, and to the rest of the world. */
function signsOf(code: string, locale?: string): string[] {
  const home = new Intl.Locale('und', { region: code.slice(0, 2) }).maximize().minimize();
  const signs = [locale, home, 'en-001'].flatMap((place) =>
    (['symbol', 'narrowSymbol', 'name'] as const).map((currencyDisplay) => {
      const format = new Intl.NumberFormat(place, { style: 'currency', currency: code, currencyDisplay });
      return format.formatToParts(0).find(({ type }) => type === 'currency')?.value ?? code;
    }),
  );
  return [code, ...signs];
}

/** Arabic and Hebrew amounts carry unseen marks for their direction. */
const withoutMarks = (text: string) => withPlainDigits(text).replace(/\p{Cf}/gu, '');

/** Some are shortened, as in "12 kr." */
const plainSign = (sign: string) => withoutMarks(sign).trim().replace(/\.$/, '').toUpperCase();

/** What stands before an amount, the amount, and what stands behind it. */
const SIGNED = /^(\D*?)([+-]?[.,]?\d.*?[.,]?)(\D*)$/s;

/** The amount in "1.249,90 €" or "eur 12". The sign of another currency stays: what it says isn't so. */
function withoutSign(typed: string, currency: string, locale?: string): string {
  const code = currency.trim().toUpperCase();
  if (!/^[A-Z]{3}$/.test(code)) return typed;
  const [, before = '', amount = '', after = ''] = SIGNED.exec(typed) ?? [];
  const said = plainSign(before + after);
  return said && signsOf(code, locale).some((sign) => plainSign(sign) === said) ? amount : typed;
}

/**
 * Whole hundredths of an amount as people type it, also with the sign of its `currency`; null for what is no amount. "1.250"
 * is a thousand to some and one to others: where this computer doesn't say which, such an amount is asked for again.
 */
export function toMinorUnits(typed: string, currency = '', locale?: string): number | null {
  const text = withoutGaps(withoutSign(withoutMarks(typed), currency, locale));
  const isGrouped = GROUPED.test(text) || isThousands(text, currency);
  const plain = isGrouped ? text.replace(/(?<=\d)\D(?=\d{3})/g, '') : text;
  const [, sign, whole = '', fraction = ''] = plain.match(AMOUNT) ?? [];
  if (sign === undefined || whole + fraction === '') return null;
  const cents = Number(whole + fraction.padEnd(2, '0'));
  if (!Number.isSafeInteger(cents)) return null;
  return sign === '-' && cents > 0 ? -cents : cents;
}

/** Why what was typed is no amount of the currency. */
export function amountProblem(typed: string, currency: string, called = 'amount'): string {
  const [, before = '', amount = '', after = ''] = SIGNED.exec(typed.trim()) ?? [];
  const isOther =
    /^(?:\p{Sc}|[a-z]{3})$/iu.test((before + after).trim()) &&
    toMinorUnits(amount) !== null &&
    toMinorUnits(typed, currency) === null;
  return isOther
    ? `“${typed}” is not in ${currency.toUpperCase()}. Choose its currency, or write the ${called} alone.`
    : `“${typed}” is no ${called}. Write it like 1250 or ${amountText(1250)}.`;
}

/** How many things are meant: nothing where nobody says, null for "1.5", for words, and for "1,000", which is 1 to some. */
export function toCount(typed: string): number | null | undefined {
  if (!typed.trim()) return undefined;
  const count = Number(toNumberText(typed) ?? Number.NaN);
  return Number.isSafeInteger(count) ? count : null;
}

/** Why a currency can't be kept: only by their code can amounts be written as money, and added up. */
export const currencyProblem = (typed = ''): string | null =>
  /^([a-z]{3})?$/i.test(typed.trim()) ? null : `“${typed}” is no currency. Write its code, like EUR.`;

/** The amount as it is typed here: "12.50" or "12,50", and nothing for a missing one. */
export const amountText = (amount: unknown): string => decimalText(amount).replace('.', decimalMark());

function decimalText(amount: unknown): string {
  const cents = wholeAmount(amount);
  if (cents === null) return '';
  const digits = String(Math.abs(cents)).padStart(3, '0');
  return `${cents < 0 ? '-' : ''}${digits.slice(0, -2)}.${digits.slice(-2)}`;
}

/** An amount as people read it; a dash for a missing one. */
export function formatMoney(amount: unknown, currency: string, locale?: string): string {
  const text = decimalText(amount);
  if (!text) return '—';
  try {
    const format = new Intl.NumberFormat(locale, {
      style: 'currency',
      currency,
      // Nobody writes the places of a yen, as long as there is nothing in them.
      ...(!text.endsWith('.00') && { minimumFractionDigits: 2 }),
      maximumFractionDigits: 2,
    });
    return format.format(text as `${number}`);
  } catch {
    // Not every code that was typed into a record is one of a currency.
    return `${text} ${currency}`.trim();
  }
}

/** For a field that takes cents: what those typed come to, and why something else is none. */
export function worthOfCents(typed: string, currency: string): string {
  const cents = withPlainDigits(typed).trim();
  return /^\d+$/.test(cents) ? `That is ${formatMoney(cents, currency)}` : '';
}

export const centsProblem = (typed: string): string | null =>
  /^\d*$/.test(withPlainDigits(typed).trim()) ? null : 'The value is a whole number of cents, such as 45000.';

/** The amount of a record, which may arrive as text. */
export function wholeAmount(amount: unknown): number | null {
  if (amount === null || amount === undefined || amount === '') return null;
  const found = Math.round(Number(amount));
  return Number.isSafeInteger(found) ? found : null;
}
