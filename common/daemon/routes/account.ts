import type { RoleCapability } from '@/common/agents/role-capabilities';
import type { LinkCard } from '@/common/cards/link-card';
import type { ActiveRunSummary } from '@/common/daemon/active-run';
import type { ProjectUsage } from '@/common/records/credit';
import type { InfraUsage } from '@/common/records/infra-usage';
import type { FoundRecords, Whereabouts, WhoAmI } from '@/common/records/whereabouts';
import { looks, shows } from './line';

/** Who of the team may do what, and what their owner is asked about first. */
export interface AuthorityReport {
  roles: (RoleCapability & { id: string })[];
  /** The actions that stop and ask. */
  gated: string[];
  /** Those of them that ask whatever the owner has allowed. */
  alwaysAsk: string[];
  /** What a role may do that nobody knows. */
  unknownRole: RoleCapability;
}

/** Whether the addresses of published apps answered just now. */
interface HealthReport {
  projectId: string;
  checks: {
    appId: string;
    appName: string;
    environment: 'production' | 'preview';
    url: string;
    ok: boolean;
    /** Null when nothing answered. */
    status: number | null;
    ms: number;
    error: string | null;
    /** In a row, this one included. */
    failures: number;
    /** This very look filed a task about it. */
    incidentOpened: boolean;
  }[];
  failuresBeforeIncident: number;
  /** Why nothing was looked at. */
  note: string | null;
}

interface WaitingAsk {
  id: string;
  runKey: string;
  taskId?: string;
  conversationId?: string;
  projectId?: string;
  type: string;
  title: string;
  createdAt: string;
}

export const accountLines = {
  // meta
  'GET /whoami': looks().relays<WhoAmI>(),
  'GET /search': looks().asks<'q' | 'maxResults' | 'project'>().relays<FoundRecords>(),
  'GET /clock': looks().gives<{
    /** How much later it is by the cloud's clock, which everything is dated by that comes from there. */
    aheadMs: number;
  }>(),
  'GET /status': looks().asks<'project'>().relays<Whereabouts>(),

  // authority
  'GET /authority': looks().gives<AuthorityReport>(),

  // health
  'GET /health': looks().gives<HealthReport>(),
  'GET /apps/:appId/health': shows('deployments').gives<HealthReport>(),

  // unfurl
  'GET /unfurl': looks().asks<'url'>().gives<{
    card: LinkCard | null;
    /** Why there is none. */
    note: string | null;
  }>(),

  // billing
  'GET /projects/:projectId/usage': looks().relays<ProjectUsage>(),
  'GET /projects/:projectId/infra-usage': looks().relays<InfraUsage>(),

  // activity
  'GET /activity': looks().gives<{ runs: ActiveRunSummary[]; asks: WaitingAsk[] }>(),
};
