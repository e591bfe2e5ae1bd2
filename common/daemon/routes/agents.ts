import type { ToolListing } from '@/common/bridge/bridge-types';
import { changes, looks, shows } from './line';

export const agentsLines = {
  // agents_config
  'GET /agent-config': shows('team'),
  'PUT /agent-config': changes('team'),
  'GET /agents': shows('team'),
  'POST /agents/run': looks(),
  'POST /agents/spawn': looks(),

  // local_agents
  'GET /local-agents': shows('agent-tools'),
  'GET /local-agents/usage': shows('usage'),
  'GET /local-agents/spend': shows('agent-tools'),
  'DELETE /local-agents/:agent': changes('agent-tools'),
  'POST /local-agents/:agent/connect': changes('agent-tools'),
  'GET /local-agents/:agent/usage': shows('usage'),
  'GET /local-agents/:agent/health': shows('agent-tools'),
  'GET /local-agents/:agent/models': shows('agent-tools'),

  // skills
  'GET /skills': shows('skills'),
  'GET /skills/packs': shows('skills'),
  'GET /skills/detail': shows('skills'),
  'GET /skills/file': shows('skills'),
  'GET /skills/pack': shows('skills'),
  'POST /skills/pack': changes('skills'),
  'POST /skills/install': changes('skills'),

  // simulators
  'GET /simulators': looks(),
  'POST /simulators/create': looks(),
  'POST /simulators/open': looks(),
  'POST /simulators/expo-go': looks(),
  'GET /simulators/expo-go/:jobId': looks(),

  // tool
  'GET /tool/list': looks().gives<ToolListing[]>(),
  'POST /tool/:name': looks(),
  'POST /tool/list': looks(),
};
