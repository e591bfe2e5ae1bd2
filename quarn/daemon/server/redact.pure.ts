import { anyPattern } from '@/common/text/any-pattern.pure';
import { MASK, NAMES_A_SECRET } from '@/common/text/masked.pure';

/**
 * Masks credentials in text that leaves this computer or reaches the screen. Agents read the session file
 * and call the daemon themselves, so live credentials end up in terminal output, step titles and artifacts.
 * Values this process knows are masked word for word; patterns catch the ones it never saw.
 *
 * Whoever records or shows text calls `redact`. What carries a secret on purpose (an environment value being
 * set, a source bundle) never passes through here: masking it would destroy the user's data.
 */
const MIN_SECRET_LENGTH = 8;
const MAX_DEPTH = 6;

/** Key names whose values are secret. Not "session": a session id is how an agent resumes its work. */
const SENSITIVE_KEY = anyPattern('i', [NAMES_A_SECRET, /authorization|cookie/i]);

const SCHEME = String.raw`(?:(?:bearer|basic|digest|token)\s+)?`;
const QUOTED = `"[^"]*"|'[^']*'`;

/**
 * Rules in order: the structural forms first, so that a general one can't take half of a value and leave the
 * rest. `$1` keeps the label in front of a value. Open-ended runs have a limit wherever a text could
 * otherwise make the search quadratic.
 */
const PATTERNS: readonly [pattern: RegExp, replacement: string][] = [
  [new RegExp(String.raw`\b(authorization\s*:\s*)${SCHEME}[\w.~+/=-]{8,}`, 'gi'), `$1${MASK}`],
  [
    new RegExp(
      String.raw`\b((?:x-api-key|x-auth-token|api-key|proxy-authorization)\s*:\s*)${SCHEME}[^\s"'&]{8,}`,
      'gi',
    ),
    `$1${MASK}`,
  ],
  [
    new RegExp(
      String.raw`(--(?:token|password|api-key|apikey|secret|auth)[=\s]+)(?:${QUOTED}|[^\s"']+)`,
      'gi',
    ),
    `$1${MASK}`,
  ],
  // An agent sets a variable of an app: what it is called says nothing of how secret it is.
  [
    new RegExp(
      String.raw`(\bbrimlet\s+env\s+set\s+(?:--[\w-]+(?:[=\s]+[\w-]+)?\s+){0,6}[A-Z_][A-Z0-9_]*\s+)(?:${QUOTED}|[^\s"';&|]+)`,
      'g',
    ),
    `$1${MASK}`,
  ],
  // A password in an address, with or without a user in front of it (redis://:password@host). A port and
  // the path behind it are none, though an "@" may follow (http://localhost:5173/@vite/client).
  [
    /\b([a-z][a-z0-9+.-]{0,30}:\/\/[^\s:/@]{0,256}:)(?!\d{1,5}\/)(?:[^\s@:]|:(?!\/\/)){1,2048}@/gi,
    `$1${MASK}@`,
  ],
  [/([?&](?:token|access_token|api_key|apikey|key|secret|password|sig|signature)=)[^&\s"']+/gi, `$1${MASK}`],
  // Keys of this product: management, runner, per-project cloud.
  [/\bbrm_(?:mgmt|run)_[A-Za-z0-9]{16,}/g, MASK],
  [/\bbrc_[\w-]{16,}/g, MASK],
  // Anthropic; OpenAI in its old and its project, service and admin forms; OpenRouter.
  [/\bsk-ant-[\w-]{16,}/g, MASK],
  [/\bsk-(?:(?:proj|svcacct|admin|None|or-v1)-[\w-]{20,}|[A-Za-z0-9]{20,})/g, MASK],
  // Stripe keys and webhook secrets.
  [/\b(?:sk|rk)_(?:live|test)_[A-Za-z0-9]{16,}/g, MASK],
  [/\bwhsec_[A-Za-z0-9+/=]{16,}/g, MASK],
  // GitHub: prefixed tokens (the newest carry a signed part after dots) and fine-grained ones.
  [/\bgh[pousr]_[\w-]{20,}(?:\.[\w-]+)*/g, MASK],
  [/\bgithub_pat_\w{20,}/g, MASK],
  // Slack, with the rotating and the app-level forms.
  [/\b(?:xoxe\.)?xox[a-z]-[A-Za-z0-9-]{10,}/g, MASK],
  [/\bxapp-[A-Za-z0-9-]{10,}/g, MASK],
  // Google API keys, old and new.
  [/\b(?:AIza|AQ\.)[\w-]{30,}/g, MASK],
  // AWS key ids, lasting and temporary.
  [/\b(?:AKIA|ASIA)[A-Z0-9]{12,}/g, MASK],
  [/\bSG\.[\w-]{20,}\.[\w-]{20,}/g, MASK],
  [/\bnpm_[A-Za-z0-9]{30,}/g, MASK],
  // JSON Web Tokens.
  [/\beyJ[\w-]{8,}\.[\w-]{8,}\.[\w-]{8,}/g, MASK],
  // NAME_WITH_SECRET=value in shells and dotenv files.
  [
    new RegExp(
      String.raw`\b(?=[A-Z0-9_]*(?:TOKEN|SECRET|PASS(?:W|PHRASE)|_(?:PASS|PWD)\b|API_?KEY|CREDENTIAL|PRIVATE_KEY))` +
        String.raw`([A-Z][A-Z0-9_]*\s*=\s*)(?:${QUOTED}|[^\s;&|]+)`,
      'g',
    ),
    `$1${MASK}`,
  ],
  [
    /-----BEGIN (?:[A-Z0-9]+ )*PRIVATE KEY-----(?:[^-]|-(?!----)){0,20000}-----END (?:[A-Z0-9]+ )*PRIVATE KEY-----/g,
    MASK,
  ],
  // A stale copy of the daemon's token; longer than any git commit hash. A checksum looks the same, but says what it is.
  [/\b(?<!sha-?\d{3}\W{1,3})[0-9a-f]{48,}\b/gi, MASK],
];

const known = new Set<string>();
/** Longest first, so that of two secrets that begin alike the longer one is masked whole. */
let knownByLength: string[] = [];

function sortKnown(): void {
  knownByLength = [...known].sort((a, b) => b.length - a.length);
}

/** Masks this value from now on. Too short a value is ignored: it would blank out ordinary text. */
export function registerSecret(value: unknown): void {
  if (typeof value !== 'string' || value.length < MIN_SECRET_LENGTH || known.has(value)) return;
  known.add(value);
  sortKnown();
}

/**
 * What nobody keeps secret, though it stands among settings: words, addresses, paths, numbers, ids. Masked, it would be missing
 * from half of what is told.
 */
const PLAIN = [
  /^[\p{L}\s.,:;!?'’()&-]{0,20}$/u,
  /^[\p{L}’']+(?:[\s,._-]+[\p{L}’'()!?]+)+$/u,
  // Words and numbers beside each other: an address, or when a shop is open.
  /^(?=.*\s)(?!.*(?:\p{L}\d|\d\p{L}))[\p{L}\d\s.,:;!?'’„“”"()&/–-]+$/su,
  // Several words, with short numbers: "us-east-1", "gpt-4o-mini", "Europe/Berlin".
  /^(?=.*[-_/][a-z]{3,}(?:[-_/]|$))[a-z]+(?:[-_/](?:[a-z]+|\d[a-z\d]?|[a-z]\d))+$/i,
  /^[a-z][\w+.-]*:\/\/[^\s@?]*$/i,
  /^[\w.+-]+@[\w.-]+$/,
  /^(?:localhost|[\w-]+(?:\.[\w-]+)+)(?::\d+)?$/i,
  /^(?:[~.]{0,2}\/|[a-z]:\\)[^\s]*$/i,
  /^[\d\s.,:+TZ/-]+$/,
  /^[\da-f]{8}-(?:[\da-f]{4}-){3}[\da-f]{12}$/i,
];

/** Keeps the values of settings out of all that is told of an agent's work. */
export function protectSettings(
  settings: readonly { key: string; value?: string; isSecret?: boolean | null }[],
): void {
  for (const { key, value = '', isSecret } of settings) {
    // `POSTGRES_PASSWORD=postgres`: its name says as much.
    const isSaid = key.toLowerCase().includes(value.toLowerCase());
    // `APP_NAME=shop24`: everybody calls it so.
    const isOpen = /name$/i.test(key) || PLAIN.some((form) => form.test(value));
    const isPlain = isSaid || (isOpen && !SENSITIVE_KEY.test(key));
    if (isSecret || !isPlain) registerSecret(value);
  }
}

export function forgetSecret(value: string): void {
  if (known.delete(value)) sortKnown();
}

export function clearKnownSecrets(): void {
  known.clear();
  knownByLength = [];
}

/** What programs print and cut, and no database keeps: a record that holds one would be refused as a whole. */
const UNKEPT = /[\0\p{Surrogate}]/gu;

/** The text with every credential masked. Anything but text gives an empty one. */
export function redact(input: unknown): string {
  if (typeof input !== 'string' || input === '') return '';
  let text = input.replace(UNKEPT, '\uFFFD');
  for (const secret of knownByLength) text = text.replaceAll(secret, MASK);
  for (const [pattern, replacement] of PATTERNS) text = text.replace(pattern, replacement);
  return text;
}

/** By these something is found or gone on with. Masked, they would lead nowhere. */
const HANDLE = /(?:^|[a-z_])(?:id|path|list|cwd|folder|domain|hostname|model(?:_?override)?)$/i;
/** Where a file lies, such as `localPath`. Agents name files after what they hold: rather none is found than a key told. */
const FILE = /[a-z]_?path$/i;
const redactName = (path: string) => path.replace(/[^/\\]+$/, redact);

/** A record with everything masked that it tells. */
export function redactTexts<T>(value: T): T {
  if (typeof value === 'string') return redact(value) as T;
  if (Array.isArray(value)) return value.map(redactTexts) as T;
  if (typeof value !== 'object' || value === null) return value;
  const told = Object.entries(value).map(([key, item]) => {
    if (typeof item !== 'string' || !HANDLE.test(key)) return [key, redactTexts(item)];
    return [key, FILE.test(key) ? redactName(item) : item];
  });
  return Object.fromEntries(told) as T;
}

/** A deep copy for the bags attached to steps and artifacts, masked by key name and by content. */
export function redactValue(value: unknown, depth = 0): unknown {
  if (depth > MAX_DEPTH) return '[truncated]';
  if (typeof value === 'string') return redact(value);
  if (Array.isArray(value)) return value.map((item) => redactValue(item, depth + 1));
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, item]) => [
      key,
      SENSITIVE_KEY.test(key) ? MASK : redactValue(item, depth + 1),
    ]),
  );
}
