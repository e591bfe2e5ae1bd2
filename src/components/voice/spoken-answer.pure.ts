/**
 * What an answer means that somebody said aloud. Agents go on at a yes or a choice, and that can't always be taken back. So
 * only what is known counts: each word has to be a yes, or one that may stand around it. Anything else is no answer that this
 * could give for them.
 */

/** What is meant as a whole, whatever its words mean alone. */
const PHRASES: readonly (readonly [RegExp, string])[] = [
  [/\b(of course|certainly|definitely|absolutely|surely|sure|yes) not\b/g, ' no '],
  [
    /\b(no way|not at all|under no circumstances|by no means|not (right )?(now|yet|today)|hold on|hang on|(not|don’t) do (it|that|so)|don’t think so)\b/g,
    ' no ',
  ],
  [
    /\b(go (right |straight )?(ahead|for it)|do (it|that|so)|by all means|make it so|of course|for sure|please do(?=\W*$))\b/g,
    ' yes ',
  ],
  [/\b(no (problem|worries|objections?|issue)|why not)\b/g, ' yes '],
];

/** Known words that come to something else together: a question back, a check first, a no that is refused. */
const UNCLEAR = [
  /^\W*((well|so|and|oh|then|um) )*(do|is|am|would|have|can|may) (i|you|we|it|that|this|the|my|our)\b/,
  /\b(to be|have to|let me|i’m (good|fine|okay?|alright)(?! with))\b/,
  /\b(not|never|cannot|[a-z]+n’t) ([a-z]+ )?(no|stop|cancel|wait|refuse|reject|deny|decline|disagree|forget)\b/,
];

const words = (text: string) => new Set(text.split(/\s+/));

const YES = words(
  'yes yeah yep yup yea aye sure ok okay alright fine good sounds absolutely definitely certainly approve approved confirm confirmed ' +
    'agree agreed accept accepted correct right exactly affirmative granted proceed perfect great ' +
    'ja jawohl klar sí si sì claro vale oui d’accord sim certo tak oczywiście evet tamam да конечно так ναι ano áno ' +
    'igen kyllä joo نعم أجل כן हाँ हां iya vâng はい ええ 네 예 是 是的 对 對 好 好的 可以 同意 ใช่',
);
const NO = words(
  'no nope nah not never don’t doesn’t didn’t won’t wouldn’t can’t cannot shouldn’t mustn’t refuse refused reject rejected ' +
    'deny denied decline declined disagree stop cancel wait forget nothing none nobody ' +
    'nein nicht niemals non pas jamais nunca não nao nie hayır нет не όχι ne nem ei لا לא नहीं tidak không いいえ 아니요 아니 不 不是 不要 ไม่',
);
/** Politeness and whatever else says neither. */
const AROUND = words(
  'please thanks thank you um uh er hm hmm well oh so then and i we me us you it that this do want would like have my our is am ' +
    'the a an now just very much really thing let’s let to be it’s that’s i’m i’d i’ll say with from all of them by can may ' +
    'bitte gerne gern danke mach das por favor gracias s’il vous te plaît merci bien sûr graag proszę dziękuję lütfen ' +
    'пожалуйста спасибо grazie obrigado obrigada お願いします',
);
/** What may stand around a choice. */
const CHOOSING = words(
  'option number choice answer one ones of choose pick take use go with for select prefer turn make on’s i’ll would rather ' +
    'first place want give me bitte nimm nehme ich den die das 我要 我 要 的',
);

/** These are also what an agent asks about: "Shall I cancel it?" */
const DEEDS = words('refuse reject deny decline stop cancel wait forget');

const spoken = (text: string) => text.toLowerCase().replaceAll("'", '’');
const wordsIn = (text: string): string[] => text.match(/[\p{L}\p{M}\p{N}’]+/gu) ?? [];

/** `null`: neither is certain. `question` is what was asked: who repeats its words says nothing new. */
export function verdictOf(text: string, question = ''): 'yes' | 'no' | null {
  if (text.includes('?')) return null;
  const asked = new Set(wordsIn(spoken(question)));
  // Where one of two is asked for, each word is an answer.
  const isRepeated = (word: string) => DEEDS.has(word) && asked.has(word) && !asked.has('or');
  const plain = PHRASES.reduce(
    (said, [phrase, meaning]) => said.replace(phrase, meaning),
    spoken(text),
  ).replace(/[a-z]+/g, (word) => (isRepeated(word) ? 'it' : word));
  const said = wordsIn(plain);
  const isKnown = (word: string) => YES.has(word) || NO.has(word) || AROUND.has(word) || asked.has(word);
  if (!said.every(isKnown) || UNCLEAR.some((form) => form.test(plain))) return null;
  const [yes, no] = [YES, NO].map((those) => said.some((word) => those.has(word)));
  if (yes === no) return null;
  return yes ? 'yes' : 'no';
}

/** Where words begin and end, in languages without blanks, too. */
const segmenter = new Intl.Segmenter(undefined, { granularity: 'word' });

/** What is left of an answer without these words of it: "don't know" has neither "on" nor "no" in it. */
function without(wanted: string, said: string): string | undefined {
  const borders = new Set([...segmenter.segment(said)].map(({ index }) => index).concat(said.length));
  let at = wanted ? said.indexOf(wanted) : -1;
  while (at >= 0 && !(borders.has(at) && borders.has(at + wanted.length))) at = said.indexOf(wanted, at + 1);
  return at < 0 ? undefined : `${said.slice(0, at)} ${said.slice(at + wanted.length)}`;
}

const isPolite = (rest: string) =>
  [...segmenter.segment(rest)]
    .filter(({ isWordLike }) => isWordLike)
    .every(({ segment }) => AROUND.has(segment) || CHOOSING.has(segment));

/**
 * The id of the option that is named, alone or among words that only say that it is chosen. Anything more could mean the
 * opposite, such as "anything but red", so the agent gets the words themselves.
 */
export function chosenOf(text: string, choices: readonly { id: string; label: string }[]): string {
  const said = spoken(text);
  const isNamed = (wanted: string) => {
    const rest = without(spoken(wanted), said);
    return rest !== undefined && isPolite(rest);
  };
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
