import { startCloud } from './index';

/** The local cloud as a program of its own. */
const port = Number(process.env.BRIMLET_CLOUD_PORT || 8000);
const workflowPort = Number(process.env.BRIMLET_CLOUD_WORKFLOW_PORT || 8899);

try {
  const cloud = await startCloud({ port, workflowPort });
  console.log(`[cloud] Local cloud at ${cloud.url}`);
  const stop = () => cloud.close().finally(() => process.exit(0));
  process.once('SIGINT', stop);
  process.once('SIGTERM', stop);
} catch (error) {
  console.error(error instanceof Error ? error.message : String(error));
  process.exitCode = 1;
}
