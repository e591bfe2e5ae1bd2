const DATE = /^(\d{1,2})([./-])(\d{1,2})\2((?:19|20)\d\d)\b/;

/**
 * The dates of a column in the order of time: "31.01.2026" comes before "01.02.2026", "1.10.1021" is a version. Dots name the
 * day first. Whether the other signs do shows where a number can be no month, and else goes by the computer.
 */
export function yearsFirst(texts: readonly string[], dayFirst = isDayFirst()): string[] {
  const has = (place: 1 | 3) => texts.some((text) => Number(DATE.exec(text)?.[place]) > 12);
  const beginsWithDay = has(1) || (dayFirst && !has(3));
  return texts.map((text) =>
    text.replace(DATE, (_, first, sign, second, year) =>
      sign === '.' || beginsWithDay ? `${year}-${second}-${first}` : `${year}-${first}-${second}`,
    ),
  );
}

/** Whether people here name the day before the month. Where whole dates begin with the year, as in Sweden, only short ones tell. */
function isDayFirst(): boolean {
  const parts = new Intl.DateTimeFormat(undefined, { day: 'numeric', month: 'numeric' })
    .formatToParts()
    .map(({ type }) => type);
  return parts.indexOf('day') < parts.indexOf('month');
}

/** What stands behind the year where the computer's own dates begin with it, such as "2027-02-03". */
function signBehindYear(): string | undefined {
  const [first, sign] = new Intl.DateTimeFormat().formatToParts();
  return first?.type === 'year' ? sign?.value.trim() : undefined;
}

/**
 * A date as somebody typed it, year first, so that nobody reads another one: "03-02-2027" is in February where the day is
 * named first, and else in March. Where only one of the two can be a month, it is. "27-02-03" is short for 2027-02-03 where
 * dates are written so.
 */
export function typedDate(typed: string, dayFirst = isDayFirst(), behindYear = signBehindYear()): string {
  const [, first, sign, second, end, rest] =
    /^(\d{1,2})([./-])(\d{1,2})\2(\d{4}|\d\d)(?!\d)(.*)$/s.exec(typed.trim()) ?? [];
  if (!first || !second || !end) return typed.trim();
  if (end.length === 2 && sign === behindYear)
    return `${wholeYear(first)}-${second.padStart(2, '0')}-${end}${rest}`;
  const isDay = Number(second) <= 12 && (sign === '.' || dayFirst || Number(first) > 12);
  const [day, month] = isDay ? [first, second] : [second, first];
  return `${wholeYear(end)}-${month.padStart(2, '0')}-${day.padStart(2, '0')}${rest}`;
}

const wholeYear = (year: string) =>
  year.length === 4 ? year : `${Number(year) < 70 ? 20 : 19}${year.padStart(2, '0')}`;
