import { messageOf } from '@/common/text/error-message.pure';
import { startCloud } from './index';

/**
 * The local cloud as a program of its own. Its settings:
 *
 * - `BRIMLET_CLOUD_DATA`: the folder that keeps everything
 * - `BRIMLET_CLOUD_PORT`, `BRIMLET_CLOUD_WORKFLOW_PORT`: 8000 and 8899 unless named
 * - `BRIMLET_CLOUD_DEMO=1`: every new account starts with one example of everything
 * - `BRIMLET_CLOUD_TEST=1`: serves the controls below `/__dev`, which show mail and can empty the database
 * - `BRIMLET_CLOUD_STUB_DEPLOYS=1`: published apps are a page with their name instead of a real build
 * - `OPENROUTER_API_KEY`: the key behind managed models, cloud agents and hosted agents
 */
const port = Number(process.env.BRIMLET_CLOUD_PORT || 8000);
const workflowPort = Number(process.env.BRIMLET_CLOUD_WORKFLOW_PORT || 8899);

try {
  const cloud = await startCloud({ port, workflowPort });
  console.log(`[cloud] Local cloud at ${cloud.url}`);
  const stop = () => cloud.close().finally(() => process.exit(0));
  process.once('SIGINT', stop);
  process.once('SIGTERM', stop);
} catch (error) {
  console.error(messageOf(error));
  process.exitCode = 1;
}
