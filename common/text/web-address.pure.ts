/** Whether a host name means this computer. */
export function isLoopbackHost(host: string): boolean {
  const name = host.toLowerCase();
  return (
    name === 'localhost' ||
    name.endsWith('.localhost') ||
    ['127.0.0.1', '0.0.0.0', '::1', '[::1]'].includes(name)
  );
}

/** The port an address leads to, its scheme's own when it names none. */
export function portOfUrl(url: URL): number {
  return Number(url.port) || (url.protocol === 'https:' ? 443 : 80);
}

/** Quotes and the marks of Chinese and Japanese, which are written without blanks; behind a port, also their words. */
const WORDS = /[\u3000-\u303f\uff00-\uffef“”„«»]|(?<=^https?:\/\/[^/?#]*:\d+)[^ -~]/i;

/**
 * What belongs to the address that a text without blanks begins with. What ends its sentence doesn't; a bracket does, when it
 * was opened there.
 */
export function addressOf(run: string): string {
  const words = run.search(WORDS);
  const link = words < 0 ? run : run.slice(0, words);
  let end = link.length;
  let open = link.split(')').length - link.split('(').length;
  while (end > 0) {
    const last = link[end - 1]!;
    if (last === ')' && open > 0) open--;
    else if (!'.,;:!?"\'*_~'.includes(last)) break;
    end--;
  }
  return link.slice(0, end);
}

/** The first address in a text. */
export function addressIn(text: string): string | undefined {
  const [run] = /https?:\/\/\S+/.exec(text) ?? [];
  return run && addressOf(run);
}

const LABEL = /^[a-z0-9](?:[a-z0-9-]*[a-z0-9])?$/;

/**
 * A name that can be bought and pointed somewhere, as the internet knows it: "bäckerei.example" is there
 * "xn--bckerei-5wa.example". Nothing when it is no such name.
 */
export function domainNameOf(name: string): string | undefined {
  const url = `https://${name}`;
  if (/[\s/:@?#]/.test(name) || !URL.canParse(url)) return undefined;
  const { hostname } = new URL(url);
  const labels = hostname.split('.');
  const isName =
    labels.length > 1 && labels.every((label) => LABEL.test(label)) && !/^\d+$/.test(labels.at(-1)!);
  return isName ? hostname : undefined;
}
