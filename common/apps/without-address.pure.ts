import { type KindPanel, kindNamed } from './app-kinds';

const WAYS: Partial<Record<KindPanel, string>> = {
  phones: 'Phone apps reach people under “Phones” on the app’s page.',
  installers: 'Desktop apps reach people under “Installers” on the app’s page.',
};

/** Said of an app that was published and can't be opened anywhere, so that nobody waits for visitors. */
export function withoutAddress(type: string | null | undefined): { words: string; panel?: KindPanel } {
  const panel = kindNamed(type)?.reachedUnder;
  const way = panel && WAYS[panel];
  return { words: `It has no address that anybody could open.${way ? ` ${way}` : ''}`, panel };
}
