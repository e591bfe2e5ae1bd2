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

/** The first address in a text, without what ends its sentence. */
export const addressIn = (text: string): string | undefined =>
  /https?:\/\/\S+/.exec(text)?.[0].replace(/(?<![).,])[).,]+$/, '');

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
