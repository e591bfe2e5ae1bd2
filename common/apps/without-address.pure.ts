import { type AppKind, kindNamed } from './app-kinds';

type Way = NonNullable<AppKind['reachedUnder']>;

const WAYS: Record<Way, string> = {
  phones: 'Phone apps reach people under “Phones” on the app’s page.',
  installers: 'Desktop apps reach people under “Installers” on the app’s page.',
};

/** Said of an app that was published and can't be opened anywhere, so that nobody waits for visitors. */
export function withoutAddress(type: string | null | undefined): { words: string; panel?: Way } {
  const panel = kindNamed(type)?.reachedUnder;
  return { words: `It has no address that anybody could open.${panel ? ` ${WAYS[panel]}` : ''}`, panel };
}
