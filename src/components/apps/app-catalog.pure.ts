/*
 * Turns the app types that the cloud offers into a sorted catalog, and that catalog into the
 * choices for a new app. appCatalog comes first, because it settles icon, order and what can be
 * created; newAppChoices then keeps the creatable types and adds texts from the manifests.
 */
import { APP_TYPE_KEYS, APP_TYPE_META, kindNamed } from '@/common/apps/app-kinds';
import { appTypeMeta } from '@/common/apps/app-types.pure';
import type { ManifestEntry, OfferedAppType } from '@/common/records/app-type';

export interface AppTypeInfo extends OfferedAppType {
  icon: string;
  experimental: boolean;
}

export interface NewAppChoice {
  type: string;
  stackId: string;
  framework: string;
  label: string;
  experimental: boolean;
  manifestId?: string;
  description: string;
  examples: string[];
}

/**
 * Compared with a kind's type, not with its id.
 */
const EXPERIMENTAL_APP_TYPES = ['mobile'];

/** Stands in while the cloud can't be asked. */
const BUILT_IN: OfferedAppType[] = APP_TYPE_KEYS.filter((id) => id !== 'api').map((id) => {
  const { type, framework, label, live, triedAs } = APP_TYPE_META[id];
  return {
    id,
    type,
    framework,
    label,
    deployable: live,
    creatable: true,
    deployTarget: null,
    scaffoldHint: '',
    previewKind: triedAs,
  };
});

export function appCatalog(offered: readonly OfferedAppType[] | undefined): AppTypeInfo[] {
  const order: readonly string[] = APP_TYPE_KEYS;
  // Ids without a place of their own all get the one after the last. The sort is stable, so they
  // keep the order in which they were offered.
  const place = ({ id }: AppTypeInfo) => (order.includes(id) ? order.indexOf(id) : order.length);
  // An empty offer counts like none at all, and the built-in types step in.
  return (offered?.length ? offered : BUILT_IN)
    .map((kind) => ({
      ...kind,
      icon: appTypeMeta(kind.type, kind.framework).icon,
      // What Brimlet can make today, whatever the cloud offers.
      creatable: kind.creatable && (kindNamed(kind.id)?.made ?? false),
      experimental: EXPERIMENTAL_APP_TYPES.includes(kind.type),
    }))
    .toSorted((a, b) => place(a) - place(b));
}

/** What a person can choose from, with what each kind is for. */
export function newAppChoices(
  types: readonly AppTypeInfo[],
  manifests: readonly ManifestEntry[],
): NewAppChoice[] {
  return types
    .filter(({ creatable }) => creatable)
    .map(({ id, type, framework, label, experimental }) => {
      const manifest = manifests.find((entry) => entry.id === id);
      // Only web has texts to fall back on; other kinds without a manifest get an empty
      // description and no examples.
      const usual = id === 'web' ? WEB : { description: '', outcomes: [] };
      // An empty description falls back to the usual one because of ||, but an empty list of
      // outcomes is kept because of ??. At most three examples are passed on.
      return {
        type,
        stackId: id,
        framework,
        label,
        experimental,
        manifestId: manifest?.id,
        description: manifest?.description || usual.description,
        examples: (manifest?.outcomes ?? usual.outcomes).slice(0, 3),
      };
    });
}

const WEB = {
  description: 'A site or app people use in a browser.',
  outcomes: ['Put my business online', 'Build an internal tool', 'A dashboard for my team'],
};
