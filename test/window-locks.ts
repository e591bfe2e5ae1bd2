/** The browser's locks, which tests of components don't have. There is only one window, which gets each. */
const locks = {
  request: (_: string, __: object, run: (lock: object) => unknown) => run({}),
};

export const giveLocks = () =>
  Object.defineProperty(navigator, 'locks', { configurable: true, value: locks });
