const held = new Set<string>();

/** The browser's locks, which tests of components don't have: whoever comes later than another gets none. */
const locks = {
  async request(name: string, _: object, run: (lock: object | null) => unknown) {
    const isFree = !held.has(name);
    held.add(name);
    // As there: nobody is called before the one who asks has gone on.
    await null;
    if (!isFree) return run(null);
    try {
      return await run({});
    } finally {
      held.delete(name);
    }
  },
};

export const giveLocks = () => {
  held.clear();
  Object.defineProperty(navigator, 'locks', { configurable: true, value: locks });
};
