/** Dates with dots name the day first: "31.01.2026" comes before "01.02.2026". "1.10.1021" is a version. */
export const yearFirst = (text: string) =>
  text.replace(/^(\d{1,2})\.(\d{1,2})\.((?:19|20)\d\d)\b/, '$3-$2-$1');
