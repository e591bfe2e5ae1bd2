/** Why a time zone can't be kept; null for one that exists. */
export function timeZoneProblem(name: string): string | null {
  try {
    new Intl.DateTimeFormat('en', { timeZone: name });
    return null;
  } catch {
    return `“${name}” is no time zone. Write one such as Europe/Paris.`;
  }
}
