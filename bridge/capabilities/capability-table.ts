import type { OperationKey } from '@/common/bridge/operations.pure';
import { browser } from './browser';
import { clipboardCapability } from './clipboard';
import { contextDiscovery } from './context-discovery';
import { filesystem } from './filesystem';
import { inputControl } from './input-control';
import { network } from './network';
import { notifications } from './notifications';
import { processManager } from './process-manager';
import { screenCapture } from './screen-capture';
import { screenshot } from './screenshot';
import { shellCapability } from './shell';
import { system } from './system';
import { systemInfo } from './system-info';
import type { CapabilityOperation, ShowOnHud } from './types';
import { voiceAgent } from './voice-agent';
import { windowContext } from './window-context';

/** Takes only what is described: whether an operation asks its owner stands in its record and nowhere else. */
const described = <Table>(table: Table & Described<Table>): Table => table;

type Described<Table> = {
  [C in keyof Table]: {
    [M in keyof Table[C]]: `${C & string}.${M & string}` extends OperationKey
      ? CapabilityOperation
      : `${C & string}.${M & string} needs a record in common/bridge/operations.pure`;
  };
};

/**
 * What this computer can do, by the names that policy, tools and cloud use. Keep the order: filesystem, shell, browser,
 * clipboard, system, screenshot, input-control, window-context, screen-capture, system-info, notifications, network,
 * process-manager, voice-agent, context-discovery.
 */
export const capabilities = (showOnHud: ShowOnHud) =>
  described({
    filesystem,
    shell: shellCapability,
    browser,
    clipboard: clipboardCapability,
    system,
    screenshot,
    'input-control': inputControl,
    'window-context': windowContext,
    'screen-capture': screenCapture,
    'system-info': systemInfo,
    notifications: notifications(showOnHud),
    network,
    'process-manager': processManager,
    'voice-agent': voiceAgent(showOnHud),
    'context-discovery': contextDiscovery,
  });
