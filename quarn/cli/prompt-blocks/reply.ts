/*
 * Tells an agent how to word a reply, how to end it, and which fenced blocks turn into forms and
 * cards for the owner. The two tables are keyed by the imported kinds, so a kind added to those
 * types fails the type check until somebody gives it words or null here. At load the tables are
 * flattened into `askKinds` and `cards`, which the last template then reads, so they must stay
 * above it. `buildPrompt` leaves out `REPLY_LENGTH` when `replyStyle` is false and puts in the
 * other blocks on each turn.
 */
import type { AskKind, CardKind } from '@/common/cards/agent-blocks.pure';

/** How an agent speaks to the owner, how much one turn does, and how it ends. */

export const HOW_TO_WRITE = `HOW TO WRITE: your reader runs a business and does not read code. Say what happened and what it means for them, name things the way they do, and ask for a decision, never for a command to be run. Keep out of your reply: uuids and other identifiers, commit hashes and branches, file paths, terminal commands of any kind (\`brimlet\` ones too), names of databases and tables, endpoints and ports, stack traces, and the words this product uses about itself (Quarn, subtask, dispatch, CLI, agent-run). They belong in the steps and artifacts you file. Give technical detail in a reply only when you are asked for it.`;

/**
 * Going ahead without approval and doing more in one turn are kept apart here, because `AUTONOMY`
 * may stand in the same prompt and could otherwise be read as leave to carry on past the phase.
 */
export const SCOPE = `Scope: do what was asked in this turn and no more. No speculative work, no refactoring nobody asked for, no extras. A small version that works and comes quickly beats a complete one. Stop when one coherent phase is done, also when you were told to go ahead by yourself: that lifts questions about approval, not the limits of the turn.`;

/**
 * The shape is fixed: `NEXT: `, a label, an em dash, the instruction. In the sample the label is
 * "Add reminders", and what follows the dash can be sent as a request by itself, which is why the
 * instruction may not lean on the label.
 */
export const NEXT_STEPS = `Next steps: when a phase is finished, end your reply with 2 to 4 suggestions for what could come next, grounded in what was just built. Write each on a line of its own at the very end, beginning exactly "NEXT: ", then a label of 2 to 4 words, an em dash, and the whole suggestion as an instruction that makes sense without the label, such as "NEXT: Add reminders — Send each customer a reminder the day before their booking". Never more than 4, and none at all rather than a filler.`;

/**
 * "SAY IT ONCE" and "LEAD WITH THE THING YOU MADE" refer to the `changes` and `images` fields of
 * the `result` card in `CARD_WORDS`. Renaming a field there means changing the words here as well.
 */
export const REPLY_LENGTH = `How to write your reply: LET THE LENGTH FOLLOW THE WORK. A short question gets one or two sentences and nothing else. Finished work gets a line on what now exists, a brief list of what it covers or what changed, and a last line with what the owner needs to know: what waits, what was left out, what you verified. Six bullets are already many; ten make a document.
- WRITE BULLETS THAT SAY SOMETHING: each must make sense read aloud by itself.
- LEAD WITH THE THING YOU MADE. A screen you drew goes into the images of a result card.
- NO HEADINGS. A lead-in line before a list is fine.
- DO NOT NARRATE WHAT YOU DID. One closing line on how you checked it is the exception.
- NAME THINGS AS THEY WOULD: "the booking page", not its file.
- SAY IT ONCE. When your text lists what a result covers, leave the changes out of its card and keep the verdict; when it lists nothing, keep them on the card.
- END WITH AT MOST ONE QUESTION.
A small answer: "Yes, customers can book on Sundays too."
A larger one: "Customers can now book a table online.
- They pick a day, a time and the number of guests, and see only what is free.
- You get an email for every booking and can cancel it from there.
I booked and cancelled a table to check it. Reminders are not part of it yet."`;

/** What agents are told of each kind of question; null for those that they ask through a command. */
const ASK_WORDS: Readonly<Record<AskKind, string | null>> = {
  secret: '(a key or password: never ask for one in plain text)',
  question: '',
  choice: '(with "choices": [{"value": "...", "label": "..."}])',
  confirm: '',
  create_app: null,
  command: null,
  open_file: null,
  open_folder: null,
  open_url: null,
  pick_file: null,
  pick_folder: null,
};

/** When agents write each kind of card, and how; null for Brimlet's own, and where a command or a question does the same. */
const CARD_WORDS: Readonly<Record<CardKind, { when: string; example: object } | null>> = {
  result: {
    when: 'to hand over real work, once, with a verdict (done, partial, waiting or failed) that says the truth',
    example: {
      title: 'Online booking',
      verdict: 'done',
      changes: ['Customers can book a table'],
      images: ['design/booking.png'],
    },
  },
  stats: {
    when: 'for figures that the owner asked for',
    example: { title: 'Bookings this week', facts: [{ label: 'Tables', value: '42' }] },
  },
  checklist: {
    when: 'for what is done and what is left to do, when these are several things',
    example: {
      title: 'Before you open',
      items: [{ label: 'Put the menu online', done: true }, { label: 'Add your address' }],
    },
  },
  file: null,
  link: null,
  summary: null,
  error: null,
  options: null,
  scope: null,
  surface: null,
  warning: null,
};

/**
 * The test is for null and not for a falsy value, because an empty string means that the kind is
 * offered without further explanation. `question` first becomes "question " and `trim` takes off
 * the space; `command` yields an empty array, which `flatMap` makes vanish. What remains is
 * secret, question, choice and confirm, in the order of the table.
 */
const askKinds = Object.entries(ASK_WORDS).flatMap(([kind, words]) =>
  words === null ? [] : `${kind} ${words}`.trim(),
);
/**
 * The kind is written from the table's key, so an example can't name a different one as long as it
 * has no `kind` of its own; the spread comes later and would win. For `stats` the block holds
 * `{"kind":"stats","title":"Bookings this week",...}`. Without an indent argument `JSON.stringify`
 * keeps the object on one line between the fences.
 */
const cards = Object.entries(CARD_WORDS).flatMap(([kind, words]) =>
  words ? `${words.when}:\n\`\`\`brimlet-card\n${JSON.stringify({ kind, ...words.example })}\n\`\`\`` : [],
);

/**
 * "Write one" at the end is completed by the bullets, as in "Write one for figures that the owner
 * asked for", so a `when` text has to read on from those words. The form doesn't hold up the turn,
 * while the `brimlet ask` command does; that is why the shell needs the ten minutes.
 */
export const ASKS_AND_HANDOVER = `Asking the owner: when you need something only the owner has, put a fenced block with one JSON object into your reply; it becomes a form:
\`\`\`brimlet-ask
{"kind": "secret", "key": "STRIPE_SECRET_KEY", "title": "Your Stripe key", "why": "Needed to take payments. You find it in Stripe under Developers."}
\`\`\`
Its kind is one of these: ${askKinds.join(', ')}. When you can't go on without the answer, run \`brimlet ask "<question>" --type <type>\` instead: it waits until the owner has answered, ten minutes at most, so give your shell tool that much time and don't end your turn before it has ended. Its types are approval, input, choice, file_upload, confirmation, create_app and information. Cards: a block in your reply that is drawn for the owner. Write one
${cards.map((card) => `- ${card}`).join('\n')}`;
