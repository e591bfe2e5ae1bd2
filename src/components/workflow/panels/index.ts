import type { ComponentType } from 'react';
import type { NodePanelProps } from '@/src/components/workflow/canvas-records';
import { AiAgentNodePanel } from './ai-agent';
import { AiCoreNodePanel, ImageModelNodePanel } from './ai-core';
import { AppEventPanel } from './app-event';
import { CodeNodePanel } from './code';
import { ConditionNodePanel, MappingNodePanel, SwitchNodePanel } from './condition';
import { HttpRequestNodePanel, RespondNodePanel } from './http-request';
import { IntegrationNodePanel } from './integration';
import { PostgresNodePanel } from './postgres';
import { ScheduleNodePanel, WebhookNodePanel } from './schedule';

type Panel = ComponentType<NodePanelProps>;

/**
 * The panel of each kind of node, by the `name` of its node type. The first three are triggers.
 * A kind without a panel is edited as JSON.
 */
export const NODE_PANELS: Readonly<Partial<Record<string, Panel>>> = {
  schedule: ScheduleNodePanel,
  webhook: WebhookNodePanel,
  app_event: AppEventPanel,
  ai_agent: AiAgentNodePanel,
  ai_core: AiCoreNodePanel,
  image_model: ImageModelNodePanel,
  http_request: HttpRequestNodePanel,
  respond: RespondNodePanel,
  condition: ConditionNodePanel,
  switch: SwitchNodePanel,
  mapping: MappingNodePanel,
  postgres: PostgresNodePanel,
  code_javascript: CodeNodePanel,
  code_python: CodeNodePanel,
};

/** For every kind that isn't the product's own: an action of a connected app. */
export const APP_PANEL: Panel = IntegrationNodePanel;
