/** Why a step of a plan, or all of it, doesn't run, as a sentence without its full stop. Some reasons bring their own verb. */
export function heldSentence({ title, reason }: { title: string; reason: string }): string {
  if (reason.startsWith("can't start")) return `"${title}" ${reason}`;
  return /^(can't|this) /.test(reason) ? reason : `"${title}" is ${reason}`;
}
