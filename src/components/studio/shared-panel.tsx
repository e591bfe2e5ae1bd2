/*
 * Looks up the panel for an id in a fixed table and renders it for the given project.
 */
import type { ComponentType } from 'react';
import type { SharedPanelId } from '@/src/components/apps/lifecycle.pure';
import { AiGatewayPanel } from '@/src/components/cloud/ai-gateway-panel';
import { CloudAuthPanel } from '@/src/components/cloud/auth';
import { CloudDatabasePanel } from '@/src/components/cloud/database';
import { CloudFunctionsPanel } from '@/src/components/cloud/functions-panel';
import { PaymentsPanel } from '@/src/components/cloud/payments';
import { CloudStoragePanel } from '@/src/components/cloud/storage';
import { CloudConnectionsPanel } from '@/src/components/connections/cloud-connections-panel';

/**
 * Every `SharedPanelId` needs an entry here, or the table doesn't compile. `isAdvanced` is
 * optional in this type, so panels that make no use of it fit in as well.
 */
const PANELS: Record<SharedPanelId, ComponentType<{ projectId: string; isAdvanced?: boolean }>> = {
  database: CloudDatabasePanel,
  auth: CloudAuthPanel,
  storage: CloudStoragePanel,
  connections: CloudConnectionsPanel,
  payments: PaymentsPanel,
  gateway: AiGatewayPanel,
  functions: CloudFunctionsPanel,
};

/** One of the things that all apps of a project use. */
export function SharedPanel({
  panel,
  ...props
}: {
  projectId: string;
  panel: SharedPanelId;
  isAdvanced: boolean;
}) {
  // The capital letter matters: JSX takes a lowercase tag for an HTML element, not for a variable
  // that holds a component.
  const Panel = PANELS[panel];
  return <Panel {...props} />;
}
