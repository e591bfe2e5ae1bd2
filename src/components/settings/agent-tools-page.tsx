'use client';

import { SlidersHorizontal } from 'lucide-react';
import { useEffect, useState } from 'react';
import { toast } from 'sonner';
import { titleCase } from '@/common/text/title-case.pure';
import {
  type DeviceToolCategory,
  getDeviceTools,
  getUserBridgeDevice,
  setDeviceTool,
} from '@/src/actions/bridge-devices';
import { Button, EmptyState, FoldMark, Spinner, StatusPill, Switch, type Tone } from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { useProjectStore } from '@/src/stores/project';
import { useBrimletUserStore } from '@/src/stores/user';
import { SettingsPage } from './settings-frame';

const RISK: Record<string, Tone> = { LOW: 'success', MEDIUM: 'warning', HIGH: 'danger' };

type Loaded =
  | { phase: 'loading' }
  | { phase: 'failed'; reason: string }
  | { phase: 'ready'; deviceId: string; categories: DeviceToolCategory[] };

const keyOf = (categoryId: string, toolId: string) => `${categoryId}:${toolId}`;

/** The categories with some tools switched. */
function withTools(
  categories: DeviceToolCategory[],
  categoryId: string,
  toolIds: string[],
  enabled: boolean,
): DeviceToolCategory[] {
  return categories.map((category) =>
    category.categoryId === categoryId
      ? {
          ...category,
          tools: category.tools.map((tool) => (toolIds.includes(tool.toolId) ? { ...tool, enabled } : tool)),
        }
      : category,
  );
}

async function load(userId: string, projectId: string): Promise<Loaded> {
  try {
    const here = (await desktopApi()?.bridgeGetStatus())?.deviceId;
    const device = await getUserBridgeDevice(userId, projectId, here);
    // Where this one is missing, the cloud names another computer of the owner's.
    if (!device || device.deviceId !== here) {
      return { phase: 'failed', reason: 'No connected device found. Please connect your device first.' };
    }
    const { categories } = await getDeviceTools(device.id);
    return { phase: 'ready', deviceId: device.id, categories };
  } catch {
    return { phase: 'failed', reason: 'Failed to load agent tools.' };
  }
}

/** What agents in the cloud may do on this computer, tool by tool. */
export function AgentToolsPage() {
  const userId = useBrimletUserStore(({ id }) => id);
  const projectId = useProjectStore(({ id }) => id);
  const [state, setState] = useState<Loaded>({ phase: 'loading' });
  const [attempt, setAttempt] = useState(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt is another reason to load
  useEffect(() => {
    if (!userId || !projectId) return;
    let gone = false;
    setState({ phase: 'loading' });
    void load(userId, projectId).then((next) => gone || setState(next));
    return () => {
      gone = true;
    };
  }, [userId, projectId, attempt]);

  const { busy, toggleTool, toggleCategory } = useSwitches(state, setState);
  const missing = !userId || !projectId ? 'Please select a project to configure tools.' : null;
  const tools = state.phase === 'ready' ? state.categories.flatMap((category) => category.tools) : [];

  return (
    <SettingsPage
      title="Agent Tools"
      description={
        <>
          Control which tools the AI agent can use on your computer.
          {tools.length ? (
            <span className="block text-faint text-xs">
              {tools.filter(({ enabled }) => enabled).length} of {tools.length} tools enabled
            </span>
          ) : null}
        </>
      }
    >
      {missing ? (
        <EmptyState title={missing} />
      ) : state.phase === 'failed' ? (
        <EmptyState
          title={state.reason}
          action={
            <Button size="sm" variant="outline" onClick={() => setAttempt(attempt + 1)}>
              Try again
            </Button>
          }
        />
      ) : state.phase === 'loading' ? (
        <div className="grid h-40 place-items-center">
          <Spinner label="Reading the tools of this computer…" />
        </div>
      ) : state.categories.length === 0 ? (
        <EmptyState icon={<SlidersHorizontal />} title="This computer offers no tools yet">
          Agents in the cloud can’t do anything here. What they may use will be listed on this page.
        </EmptyState>
      ) : (
        <div className="divide-y rounded-lg border bg-raised">
          {state.categories.map((category) => (
            <Category
              key={category.categoryId}
              category={category}
              busy={busy}
              onTool={(toolId, enabled) => void toggleTool(category.categoryId, toolId, enabled)}
              onCategory={() => void toggleCategory(category)}
            />
          ))}
        </div>
      )}
    </SettingsPage>
  );
}

const NOT_SWITCHED = 'This tool couldn’t be switched. Check that your computer is connected.';

function useSwitches(state: Loaded, setState: (change: (known: Loaded) => Loaded) => void) {
  const [busy, setBusy] = useState<ReadonlySet<string>>(new Set());
  const deviceId = state.phase === 'ready' ? state.deviceId : '';

  const show = (categoryId: string, toolIds: string[], enabled: boolean) =>
    setState((known) =>
      known.phase === 'ready'
        ? { ...known, categories: withTools(known.categories, categoryId, toolIds, enabled) }
        : known,
    );
  const mark = (keys: string[], on: boolean) =>
    setBusy((known) => new Set(on ? [...known, ...keys] : [...known].filter((key) => !keys.includes(key))));

  /** Shows the switch at once, and puts it back when the cloud didn't take it. */
  const toggleTool = async (categoryId: string, toolId: string, enabled: boolean): Promise<boolean> => {
    const key = keyOf(categoryId, toolId);
    show(categoryId, [toolId], enabled);
    mark([key], true);
    const done = await setDeviceTool(deviceId, categoryId, toolId, enabled).catch(() => false);
    mark([key], false);
    if (!done) {
      show(categoryId, [toolId], !enabled);
      toast.error(NOT_SWITCHED, { id: 'tool-not-switched' });
    }
    return done;
  };

  const toggleCategory = async ({ categoryId, tools }: DeviceToolCategory) => {
    const enabled = !tools.every((tool) => tool.enabled);
    const changed = tools.filter((tool) => tool.enabled !== enabled);
    const done = await Promise.all(changed.map(({ toolId }) => toggleTool(categoryId, toolId, enabled)));
    if (done.every(Boolean)) return;
    const actual = await getDeviceTools(deviceId).catch(() => null);
    if (actual) {
      setState((known) => (known.phase === 'ready' ? { ...known, categories: actual.categories } : known));
    }
  };

  return { busy, toggleTool, toggleCategory };
}

function Category({
  category,
  busy,
  onTool,
  onCategory,
}: {
  category: DeviceToolCategory;
  busy: ReadonlySet<string>;
  onTool: (toolId: string, enabled: boolean) => void;
  onCategory: () => void;
}) {
  const [open, setOpen] = useState(false);
  const { categoryId, name, description, riskLevel, tools } = category;
  const on = tools.filter(({ enabled }) => enabled).length;
  // Busy switches aren't disabled: that would take the keyboard's focus from them.
  const switching = tools.some(({ toolId }) => busy.has(keyOf(categoryId, toolId)));
  return (
    <section>
      <div className="flex items-center gap-3 pr-4">
        <button
          type="button"
          aria-expanded={open}
          onClick={() => setOpen(!open)}
          className="bm-focus flex min-w-0 flex-1 items-center gap-3 rounded-lg px-4 py-3 text-left"
        >
          <FoldMark open={open} className="size-4 shrink-0 text-faint" />
          <span className="min-w-0 flex-1">
            <span className="flex items-center gap-2 font-medium">
              {name}
              <StatusPill label={titleCase(riskLevel.toLowerCase())} tone={RISK[riskLevel] ?? RISK.LOW} />
            </span>
            <span className="block text-muted-foreground text-xs">{description}</span>
          </span>
          <span className="shrink-0 text-faint text-xs tabular-nums">
            {on}/{tools.length}
          </span>
        </button>
        <Switch
          aria-label={`All of ${name}`}
          checked={tools.length > 0 && on === tools.length}
          aria-busy={switching}
          onCheckedChange={() => switching || onCategory()}
        />
      </div>
      {open ? (
        <ul className="border-t bg-surface py-1">
          {tools.map((tool) => (
            <li key={tool.toolId} className="flex items-center gap-4 py-2 pr-4 pl-11">
              <span className="min-w-0 flex-1">
                <span className="block">{tool.name}</span>
                <span className="block text-muted-foreground text-xs">{tool.description}</span>
              </span>
              <Switch
                aria-label={tool.name}
                checked={tool.enabled}
                aria-busy={busy.has(keyOf(categoryId, tool.toolId))}
                onCheckedChange={(enabled) =>
                  busy.has(keyOf(categoryId, tool.toolId)) || onTool(tool.toolId, enabled)
                }
              />
            </li>
          ))}
        </ul>
      ) : null}
    </section>
  );
}
