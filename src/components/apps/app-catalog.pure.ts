import { appTypeMeta } from '@/common/apps/app-types.pure';

/** A kind of app as the account offers it. */
export interface AppTypeInfo {
  /** The stack: the two kinds of backend service share one type. */
  id: string;
  type: string;
  label: string;
  framework: string;
  deployable: boolean;
  creatable: boolean;
  deployTarget: string | null;
  previewKind: 'url' | 'chat' | 'none';
  scaffoldHint: string;
  icon: string;
  experimental: boolean;
}

export type OfferedAppType = Omit<AppTypeInfo, 'icon' | 'experimental'>;

/** What the cloud tells about a stack, as far as a person choosing one wants to know. */
export interface ManifestEntry {
  id: string;
  description?: string;
  outcomes?: string[];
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

const APP_TYPE_ORDER = [
  'web',
  'mobile',
  'ai-agent',
  'api-hono',
  'worker',
  'cron',
  'api-python',
  'python-script-flow',
  'desktop',
];

/** What Brimlet can make today, whatever the cloud offers. */
const CREATABLE_APP_TYPES = ['web', 'api-hono', 'api-python', 'mobile'];
const EXPERIMENTAL_APP_TYPES = ['mobile'];

const STACKS: Readonly<Record<string, { type: string; framework: string }>> = {
  'api-hono': { type: 'api', framework: 'hono' },
  'api-python': { type: 'api', framework: 'fastapi' },
};

/** Stands in while the cloud can't be asked. */
const BUILT_IN: OfferedAppType[] = APP_TYPE_ORDER.map((id) => {
  const { type, framework } = STACKS[id] ?? { type: id, framework: '' };
  const { label, live } = appTypeMeta(type, framework);
  return {
    id,
    type,
    framework,
    label,
    deployable: live,
    creatable: true,
    deployTarget: null,
    scaffoldHint: '',
    previewKind: id === 'web' ? 'url' : id === 'ai-agent' ? 'chat' : 'none',
  };
});

export function appCatalog(offered: readonly OfferedAppType[] | undefined): AppTypeInfo[] {
  const place = ({ id }: AppTypeInfo) =>
    APP_TYPE_ORDER.includes(id) ? APP_TYPE_ORDER.indexOf(id) : APP_TYPE_ORDER.length;
  return (offered?.length ? offered : BUILT_IN)
    .map((kind) => ({
      ...kind,
      icon: appTypeMeta(kind.type, kind.framework).icon,
      creatable: kind.creatable && CREATABLE_APP_TYPES.includes(kind.id),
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
      const usual = id === 'web' ? WEB : { description: '', outcomes: [] };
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
