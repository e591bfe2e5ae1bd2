import { connect } from 'node:net';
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
 * - `BRIMLET_LIFELINE`: a connection to whoever started it, with which it ends
 */
const port = Number(process.env.BRIMLET_CLOUD_PORT || 8000);
const workflowPort = Number(process.env.BRIMLET_CLOUD_WORKFLOW_PORT || 8899);
const lifeline = process.env.BRIMLET_LIFELINE;
// What the cloud starts has nothing to do with it.
delete process.env.BRIMLET_LIFELINE;

/** The next cloud waits for this one to leave its data. */
const LEAVE_MS = 10_000;

// Whoever read what it prints may have gone.
process.stdout.on('error', () => {});
process.stderr.on('error', () => {});

try {
  const cloud = await startCloud({ port, workflowPort });
  console.log(`[cloud] Local cloud at ${cloud.url}`);
  const stop = () => {
    setTimeout(() => process.exit(0), LEAVE_MS).unref();
    void cloud.close().finally(() => process.exit(0));
  };
  process.once('SIGINT', stop);
  process.once('SIGTERM', stop);
  if (lifeline) {
    connect(lifeline.replace(/^@/, '\0'))
      .on('error', () => {})
      .once('close', stop);
  }
} catch (error) {
  const message = messageOf(error);
  console.error(message);
  if (message.startsWith(`Port ${workflowPort} `)) {
    console.error('It is where workflows run; BRIMLET_CLOUD_WORKFLOW_PORT names another one.');
  }
  process.exitCode = 1;
}
