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
