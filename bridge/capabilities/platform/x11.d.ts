/** What we use of the package, which brings no types. */
declare module 'x11' {
  type Answer = (error: Error | null | undefined, reply: unknown) => true;

  interface Client {
    on(event: 'error' | 'end', listener: (error?: Error) => void): void;
    require(extension: string, done: (error: Error | null | undefined, extension: unknown) => void): void;
    [request: string]: (...args: (number | string | object | Answer)[]) => unknown;
  }
  interface Display {
    client: Client;
    screen: { root: number }[];
    min_keycode: number;
    max_keycode: number;
  }
  const x11: {
    createClient(
      options: { shm: 'off' },
      done: (error: Error | null | undefined, display?: Display) => void,
    ): Client;
  };
  export default x11;
}
