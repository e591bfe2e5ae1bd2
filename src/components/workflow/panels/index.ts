import type { ComponentType } from 'react';
import type { NodePanelProps } from '@/src/components/workflow/canvas-records';

type Panel = ComponentType<NodePanelProps>;

/**
 * The panel of each kind of node, by the `name` of its node type. "schedule" and "webhook" are the panels of triggers.
 * A kind without a panel is edited as JSON.
 */
export const NODE_PANELS: Readonly<Partial<Record<string, Panel>>> = {};

/** For every kind that isn't the product's own: an action of a connected app. */
export const APP_PANEL: Panel | undefined = undefined;

export interface TriggerPanelProps {
  projectId: string;
  workflowId: string;
  workflowName: string;
  workflowType: string;
  /** The canvas reads the triggers again. */
  onChanged: () => void;
}

/** Lists what starts the workflow, and adds to it. The editor offers it as "Triggers" once it is there. */
export const TRIGGER_PANEL: ComponentType<TriggerPanelProps> | undefined = undefined;
