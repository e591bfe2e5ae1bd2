const ALIASES: Readonly<Record<string, string>> = {
  meta: 'super',
  command: 'super',
  cmd: 'super',
  win: 'super',
  ctrl: 'control',
  option: 'alt',
  enter: 'return',
  esc: 'escape',
};

const NAMED = new Set(
  `super control alt shift return tab escape space backspace delete home end pageup pagedown up down left right
  capslock printscreen insert numlock scrolllock pause f1 f2 f3 f4 f5 f6 f7 f8 f9 f10 f11 f12`.split(/\s+/),
);

/** The one name of a key that agents may call by several: a word, or the character that stands on it. */
function mapKeyName(name: string): string | undefined {
  const lower = name.toLowerCase();
  const key = Object.hasOwn(ALIASES, lower) ? ALIASES[lower]! : lower;
  if (NAMED.has(key)) return key;
  if (name === ' ') return 'space';
  return [...lower].length === 1 ? lower : undefined;
}

/** The keys of a combination. Fails before any of them is pressed. */
export function resolveKeys(keys: unknown): string[] {
  return keyList(keys).map((name) => {
    const key = mapKeyName(name);
    if (!key) throw new Error(`Unknown key: "${name}"`);
    return key;
  });
}

export function keyList(keys: unknown): string[] {
  if (!Array.isArray(keys) || keys.length === 0) {
    throw new Error('keys must be a non-empty array of key names');
  }
  return keys.map(String);
}
