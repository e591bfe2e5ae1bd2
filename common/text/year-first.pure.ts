/** Dates with dots name the day first: "31.01.2026" comes before "01.02.2026". "1.10.1021" is a version. */
export const yearFirst = (text: string) =>
  text.replace(/^(\d{1,2})\.(\d{1,2})\.((?:19|20)\d\d)\b/, '$3-$2-$1');

/** Whether the computer's own dates name the day before the month. */
function isDayFirst(): boolean {
  const parts = new Intl.DateTimeFormat().formatToParts().map(({ type }) => type);
  return parts.indexOf('day') < parts.indexOf('month');
}

/**
 * A date as somebody typed it, year first, so that nobody reads another one: "03-02-2027" is in February where the day is
 * named first, and else in March. Where only one of the two can be a month, it is.
 */
export function typedDate(typed: string, dayFirst = isDayFirst()): string {
  const [, first, sign, second, end, rest] =
    /^(\d{1,2})([./-])(\d{1,2})\2(\d{4}|\d\d)(?!\d)(.*)$/s.exec(typed.trim()) ?? [];
  if (!first || !second || !end) return typed.trim();
  const isDay = Number(second) <= 12 && (sign === '.' || dayFirst || Number(first) > 12);
  const [day, month] = isDay ? [first, second] : [second, first];
  const year = end.length === 4 ? end : `${Number(end) < 70 ? 20 : 19}${end}`;
  return `${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}${rest}`;
}
