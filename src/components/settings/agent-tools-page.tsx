'use client';

import { SlidersHorizontal } from 'lucide-react';
import { useMemo, useState } from 'react';
import { toast } from 'sonner';
import type { DeviceToolCategory } from '@/common/records/bridge-device';
import { messageOf } from '@/common/text/error-message.pure';
import { titleCase } from '@/common/text/title-case.pure';
import { getDeviceTools, getUserBridgeDevice, setDeviceTool } from '@/src/actions/bridge-devices';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { Button, EmptyState, FoldMark, Spinner, StatusPill, Switch, type Tone } from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { useReload } from '@/src/quarn-client/shared-read';
import { useProjectStore } from '@/src/stores/project';
import { useBrimletUserStore } from '@/src/stores/user';
import { SettingsPage } from './settings-frame';

/**
 * A level that isn't listed here gets the tone of LOW where the pill is drawn.
 */
const RISK: Record<string, Tone> = { LOW: 'success', MEDIUM: 'warning', HIGH: 'danger' };

interface DeviceTools {
  /**
   * The `id` of the cloud's device entry, which the calls for tools take, not the `deviceId` by
   * which the desktop app knows this computer.
   */
  deviceId: string;
  categories: DeviceToolCategory[];
}

/**
 * Names a tool together with its category, so that equal tool ids in two categories don't share a
 * switch.
 */
const keyOf = (categoryId: string, toolId: string) => `${categoryId}:${toolId}`;

/** `isOn` knows some of them better. */
const withSwitches = (
  categories: readonly DeviceToolCategory[],
  isOn: (key: string) => boolean | undefined,
): DeviceToolCategory[] =>
  categories.map(({ tools, ...category }) => ({
    ...category,
    tools: tools.map((tool) => ({
      ...tool,
      enabled: isOn(keyOf(category.categoryId, tool.toolId)) ?? tool.enabled,
    })),
  }));

/** Null where the cloud doesn't know this computer. */
async function readTools(userId: string, projectId: string): Promise<DeviceTools | null> {
  // Outside the desktop app this is undefined. No device with an id of its own equals that, so the
  // page then says that no device was found.
  const here = (await desktopApi()?.bridgeGetStatus())?.deviceId;
  const device = await getUserBridgeDevice(userId, projectId, here);
  // Where this one is missing, the cloud names another computer of the owner's.
  if (!device || device.deviceId !== here) return null;
  const { categories } = await getDeviceTools(device.id);
  return { deviceId: device.id, categories };
}

/** What agents in the cloud may do on this computer, tool by tool. */
export function AgentToolsPage() {
  const userId = useBrimletUserStore(({ id }) => id);
  const projectId = useProjectStore(({ id }) => id);
  const hasProject = Boolean(userId && projectId);
  const key = hasProject ? `bridge/tools ${userId} ${projectId}` : null;
  const read = useCloudRead(key, () => readTools(userId, projectId), { about: { kind: 'bridge' } });
  const { categories, busy, toggleTool, toggleCategory } = useSwitches(read, useReload(key));
  const tools = categories.flatMap((category) => category.tools);

  // The order of the cases matters. Missing data can mean a failed reading or an unknown computer,
  // and only `read.error` tells them apart. An error is not mentioned while there is still data to
  // show.
  return (
    <SettingsPage
      title="Agent Tools"
      description={
        <>
          Control which tools the AI agent can use on your computer. This binds agents in the cloud. Coding
          agents on this computer can use all of them, within the limits of Terminal, Files and folders, Mouse
          and screen, and Cloud bridge.
          {tools.length ? (
            <span className="block text-faint text-xs">
              {tools.filter(({ enabled }) => enabled).length} of {tools.length} tools enabled
            </span>
          ) : null}
        </>
      }
    >
      {!hasProject ? (
        <EmptyState title="Please select a project to configure tools." />
      ) : read.loading ? (
        <div className="grid h-40 place-items-center">
          <Spinner label="Reading the tools of this computer…" />
        </div>
      ) : !read.data ? (
        <EmptyState
          title={
            read.error
              ? 'Failed to load agent tools.'
              : 'No connected device found. Please connect your device first.'
          }
          action={
            <Button size="sm" variant="outline" onClick={read.reload}>
              Try again
            </Button>
          }
        />
      ) : categories.length === 0 ? (
        <EmptyState icon={<SlidersHorizontal />} title="This computer offers no tools yet">
          Agents in the cloud can’t do anything here. What they may use will be listed on this page.
        </EmptyState>
      ) : (
        <div className="divide-y rounded-lg border bg-raised">
          {categories.map((category) => (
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

/** One press, of a tool or of a category. */
interface Press {
  /**
   * Each call of `toggle` makes one such object, and it is compared by identity. That tells a
   * later press of the same switch from an earlier one, even if both ask for the same state.
   */
  on: boolean;
}

/** Switches that were pressed lie over what was read, until the cloud has taken them and a later reading tells of it. */
function useSwitches(
  { data, change }: Pick<ReturnType<typeof useCloudRead<DeviceTools | null>>, 'data' | 'change'>,
  readAgain: () => Promise<void>,
) {
  // The latest press for each tool key. An entry hides the value that was read, so it has to be
  // removed once that value can be relied on again.
  const [pressed, setPressed] = useState<ReadonlyMap<string, Press>>(new Map());
  const [busy, setBusy] = useState<ReadonlySet<string>>(new Set());
  // Without a press the lookup gives undefined, and `withSwitches` keeps the value that was read.
  const categories = useMemo(
    () => withSwitches(data?.categories ?? [], (key) => pressed.get(key)?.on),
    [data, pressed],
  );

  // Shows the press at once, sends one request for each tool, takes back what was refused, writes
  // what was taken into the known data, and lifts the press after a fresh reading. The updates are
  // functions of the latest state, because other presses may happen during the waits.
  const toggle = async (categoryId: string, toolIds: string[], on: boolean) => {
    if (!data) return;
    const press: Press = { on };
    const keys = toolIds.map((toolId) => keyOf(categoryId, toolId));
    setPressed((known) => new Map([...known, ...keys.map((key) => [key, press] as const)]));
    setBusy((known) => new Set([...known, ...keys]));
    // Waits for every answer, so one refusal doesn't hide what the others came to. The answers
    // keep the order of `toolIds`, and so of `keys`, which `isTaken` relies on.
    const sent = await Promise.allSettled(
      toolIds.map((toolId) => setDeviceTool(data.deviceId, categoryId, toolId, on)),
    );
    // Frees the switches before the new reading is in. They can therefore be pressed again while
    // this call is still running, and the steps below must leave such a later press alone.
    setBusy((known) => new Set([...known].filter((key) => !keys.includes(key))));
    // Several refusals give one notice, with the reason of the first. The fixed id lets a later
    // notice replace it instead of piling up.
    const refused = sent.find((answer) => answer.status === 'rejected');
    if (refused) {
      const description = messageOf(refused.reason);
      toast.error('This tool couldn’t be switched.', { id: 'tool-not-switched', description });
    }

    const isTaken = (key: string) => sent[keys.indexOf(key)]?.status === 'fulfilled';
    // Keeps an entry that belongs to another press, or that the cloud has taken. If `read` and
    // `write` were sent and only `write` was refused, `write` loses its entry and falls back to
    // the value that was read.
    const unlessMine = ([key, latest]: readonly [string, Press]) => latest !== press || isTaken(key);
    setPressed((known) => new Map([...known].filter(unlessMine)));
    // Puts the taken switches into the data already read, so they stay right once the press is
    // lifted. Refused ones give undefined and keep their value; data that is null stays null.
    change((known) => {
      const switched = (key: string) => (isTaken(key) ? on : undefined);
      return known && { ...known, categories: withSwitches(known.categories, switched) };
    });
    // A reading that is under way may have begun before.
    await readAgain();
    // Lifts what is left of this press, so that the data speaks for itself again. An entry from a
    // later press is another object and stays until its own call ends.
    setPressed((known) => new Map([...known].filter(([, latest]) => latest !== press)));
  };

  return {
    categories,
    busy,
    toggleTool: (categoryId: string, toolId: string, enabled: boolean) =>
      toggle(categoryId, [toolId], enabled),
    toggleCategory: ({ categoryId, tools }: DeviceToolCategory) => {
      // If even one tool is off, the category is turned on; only when all are on is it turned off.
      // With three tools and one of them off, the first press sends a single request and the next
      // sends three.
      const enabled = !tools.every((tool) => tool.enabled);
      // Tools that are already in the wanted state are not sent. A category without tools
      // therefore sends nothing.
      const changed = tools.filter((tool) => tool.enabled !== enabled);
      return toggle(
        categoryId,
        changed.map(({ toolId }) => toolId),
        enabled,
      );
    },
  };
}

/**
 * One category: a button that unfolds its tools, beside a switch for all of them. It keeps only
 * the folding as its own state; switches report a press upwards and show what comes back through
 * `category`.
 */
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
  // As busy switches stay enabled, the handlers themselves ignore a press meanwhile: the switch of
  // the category while one of its tools is busy, that of a tool only for itself. The category's
  // switch is on only if all of its tools are, so two of three show as off, and so does an empty
  // category.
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
