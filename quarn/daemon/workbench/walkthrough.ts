/*
 * Turns the text of a walkthrough file into a list of pages with captions, and words the line
 * shown under their pictures. Reading never rejects the file as a whole: what can't be used
 * becomes a note beside the steps that can. Undefined text means that there is no file, which
 * `declared` carries on to the caption.
 */
import { appRoute } from '@/common/apps/app-route.pure';
import type { Walkthrough } from '@/common/apps/walkthrough';
import { firstText, isRecord, parseJson, recordOf } from '@/common/daemon/json.pure';

/** The main way through an app, as its team wrote it down beside the code. Its pages are photographed when somebody looks. */

export const WALKTHROUGH_FILE = 'walkthrough.json';
/** A real flow, and still photographed within seconds. */
const MAX_STEPS = 12;
const TITLE = 'How it works';

export function readWalkthrough(text: string | undefined): Walkthrough {
  const found = { title: TITLE, steps: [], declared: text !== undefined, notes: [] as string[] };
  if (text === undefined) return found;
  if (!text.trim()) return { ...found, notes: ['The walkthrough file is empty.'] };
  const value = parseJson(text);
  if (value === undefined)
    return { ...found, notes: ['The walkthrough file is not valid JSON, so no flow could be read.'] };

  const listed = Array.isArray(value) ? value : recordOf(value).steps;
  const steps: Walkthrough['steps'] = [];
  // The same array as in `found`, so notes added below reach the result through the spread at the
  // end.
  const { notes } = found;
  for (const entry of Array.isArray(listed) ? listed : []) {
    // Looked at before the next entry is read: exactly 12 steps bring no note, a thirteenth entry
    // does. Entries left out earlier don't count towards the 12.
    if (steps.length === MAX_STEPS) {
      notes.push(
        `Only the first ${MAX_STEPS} steps are shown — a longer walkthrough takes too long to photograph.`,
      );
      break;
    }
    // A bare string is short for a step with only a route, which then serves as its caption too.
    const step: unknown = typeof entry === 'string' ? { route: entry } : entry;
    if (!isRecord(step)) continue;
    const route = appRoute(step.route ?? step.path);
    if (route) steps.push({ route, caption: firstText(step.caption, step.title) ?? route });
    else {
      const named = typeof step.route === 'string' ? `"${step.route}"` : 'one step';
      notes.push(`${named} isn't a page on this app, so it was left out.`);
    }
  }
  // Entries that are neither text nor objects are skipped without a note, so a list of nothing
  // else ends here as well.
  if (steps.length === 0 && notes.length === 0) notes.push('The walkthrough file lists no steps.');
  return { ...found, title: firstText(recordOf(value).title) ?? TITLE, steps };
}

/** The line under the pictures. It says outright that these are pictures, taken now. */
export function walkthroughCaption({ declared, steps }: Walkthrough, captured: number): string {
  if (!declared)
    return 'No walkthrough yet. A step can write one into `walkthrough.json` — a list of pages, in order, with a line about each.';
  if (steps.length === 0) return 'This app declares a walkthrough with no pages in it.';
  const pages = `${steps.length} ${steps.length === 1 ? 'page' : 'pages'}`;
  return captured === 0
    ? `${pages} in this flow. Press Capture to photograph them as they are now.`
    : `${captured} of ${pages}, photographed just now. These are screenshots, not a recording.`;
}
