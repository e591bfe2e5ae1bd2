/**
 * What an answer means that somebody said aloud. Agents go on at a yes or a choice, and that can't always be taken back. So a
 * yes is one of the few sentences that say nothing else, and never a text with the words of a yes: "I'll do it" has them, too.
 */

const YES =
  'yes|yeah|yep|yup|yea|aye|sure|sure thing|for sure|ok|okay|alright|all right|of course|absolutely|definitely|certainly|' +
  'go ahead|go for it|do it|do that|please do|by all means|proceed|sounds good|approved?|i approve|confirmed|i confirm|' +
  'agreed|i agree|correct|that’s right|no problem|' +
  'ja|jawohl|klar|mach das|sí|si|sì|claro|vale|oui|d’accord|bien sûr|sim|certo|tak|oczywiście|evet|tamam|да|конечно|так|ναι|' +
  'ano|áno|igen|kyllä|joo|نعم|أجل|כן|हाँ|हां|iya|vâng|はい|ええ|네|예|是|是的|对|對|好|好的|可以|同意|ใช่';
const NO =
  'no|nope|nah|never|no way|not (?:right )?now|not yet|not today|not at all|don’t|don’t do (?:it|that)|i don’t think so|' +
  '(?:of course|absolutely|definitely|certainly) not|' +
  'nein|nicht|niemals|non|jamais|nunca|não|nao|nie|hayır|нет|не|όχι|ne|nem|ei|لا|לא|नहीं|tidak|không|いいえ|아니요|아니|不|不是|' +
  '不要|ไม่';
const POLITE =
  'please|thanks|thank you|very much|um|uh|er|hm|hmm|well|oh|then|bitte|gerne|gern|danke|por favor|gracias|s’il vous plaît|' +
  'merci|graag|proszę|dziękuję|lütfen|пожалуйста|спасибо|grazie|obrigado|obrigada|お願いします';

/** Such a sentence, or several that agree. */
const saysOnly = (sentences: string) =>
  new RegExp(`^((${POLITE}) )*(${sentences}) ((${POLITE}|${sentences}) )*$`);
const [ONLY_YES, ONLY_NO] = [YES, NO].map(saysOnly) as [RegExp, RegExp];

const spoken = (text: string) => text.toLowerCase().replaceAll("'", '’');
/** Each with a blank behind it. What is asked says nothing yet, so its mark counts as one. */
const wordsIn = (text: string) =>
  (text.match(/[\p{L}\p{M}\p{N}’]+|[?？؟]/gu) ?? []).map((word) => `${word} `).join('');

/** `null`: neither is certain, so it has to be asked for again. */
export function verdictOf(text: string): 'yes' | 'no' | null {
  const said = wordsIn(spoken(text));
  if (ONLY_YES.test(said)) return 'yes';
  return ONLY_NO.test(said) ? 'no' : null;
}

const CHOOSER = 'i|i’ll|i’d|i would|i’d rather|we|we’ll|we’d|let’s|ich';
const CHOOSES = 'take|choose|pick|select|prefer|use|want|like|have|say|go with|go for|nehme';
/** Those who say of themselves that they turn it on want no agent to. */
const ORDERS = 'turn it|make it|give me|my choice is|it’s|that’s|nimm|mach|我要';
const WHICH = 'the|the one of|a|an|this|that|option|number|den|die|das';
/** What may stand around a choice: that it is one, and nothing else. */
const BEFORE = new RegExp(
  `^((${POLITE}) )*(((${CHOOSER}) )?(${CHOOSES}) |(${ORDERS}) )?(just )?((${WHICH}) )?$`,
);
const BEHIND = new RegExp(`^((${POLITE}|one|ones|option|it is|s’il te plaît|的) )*$`);

/** Where words begin and end, in languages without blanks, too. */
const segmenter = new Intl.Segmenter(undefined, { granularity: 'word' });

/** Whether an answer chooses these words of it. "Don't know" has neither "on" nor "no" in it. */
function isChosen(wanted: string, said: string): boolean {
  const borders = new Set([...segmenter.segment(said)].map(({ index }) => index).concat(said.length));
  let at = wanted ? said.indexOf(wanted) : -1;
  while (at >= 0 && !(borders.has(at) && borders.has(at + wanted.length))) at = said.indexOf(wanted, at + 1);
  if (at < 0) return false;
  return BEFORE.test(wordsIn(said.slice(0, at))) && BEHIND.test(wordsIn(said.slice(at + wanted.length)));
}

/**
 * The id of the option that is named, alone or among words that only say that it is chosen. Anything more could mean the
 * opposite, such as "anything but red" or "I'll delete them", so the agent gets the words themselves.
 */
export function chosenOf(text: string, choices: readonly { id: string; label: string }[]): string {
  const said = spoken(text);
  const isNamed = (wanted: string) => isChosen(spoken(wanted), said);
  const [named] = choices
    .filter(({ id, label }) => isNamed(label) || id.toLowerCase() === said)
    .sort((one, other) => other.label.length - one.label.length);
  return (named ?? choices[placeOf(said, isNamed)])?.id ?? text;
}

/** As many as are read out with their places. */
const PLACES = ['1st first one', '2nd second two', '3rd third three', '4th fourth four', '5th fifth five'];
const COUNTED = ['option', 'number', 'choice', 'answer'];

/** The place that an answer names, from 0: "2", "the second" or "option two", but not "just a second" or "this one". */
function placeOf(said: string, isNamed: (words: string) => boolean): number {
  const digits = /\d+/.exec(said)?.[0] ?? '';
  if (isNamed(digits)) return Number(digits) - 1;
  return PLACES.findIndex((line) => {
    const [short = '', long = '', number = ''] = line.split(' ');
    const forms = [short, `the ${long}`, `${long} one`];
    return [...forms, ...COUNTED.flatMap((what) => [`${long} ${what}`, `${what} ${number}`])].some(isNamed);
  });
}
