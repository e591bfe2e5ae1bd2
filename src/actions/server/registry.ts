import * as account from './account';
import * as agents from './agents';
import * as aiAgentTasks from './ai-agent-tasks';
import * as aiRequests from './ai-requests';
import * as auth from './auth';
import * as automations from './automations';
import * as bridgeDevices from './bridge-devices';
import * as composio from './composio';
import * as contact from './contact';
import * as genui from './genui';
import * as memory from './memory';
import * as organizations from './organizations';
import * as projectChannels from './project-channels';
import * as projects from './projects';
import * as skillsRegistry from './skills-registry';
import * as storage from './storage';
import * as usage from './usage';
import * as voice from './voice';
import * as workflowService from './workflow-service';

/** What pages may call, by family. A function exported there is one that any page can run. */
export const ACTIONS = {
  account,
  auth,
  agents,
  'ai-agent-tasks': aiAgentTasks,
  'ai-requests': aiRequests,
  automations,
  'bridge-devices': bridgeDevices,
  composio,
  contact,
  genui,
  memory,
  organizations,
  'project-channels': projectChannels,
  projects,
  'skills-registry': skillsRegistry,
  storage,
  usage,
  voice,
  'workflow-service': workflowService,
};
