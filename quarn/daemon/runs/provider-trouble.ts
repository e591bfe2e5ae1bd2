import type { LiveTurn } from './live-turn';
import { diagnose } from './run-errors.pure';

/** A provider that answers at the second try is nobody's concern. */
const LOOK_MS = 5_000;

/**
 * Says in the talk what keeps an agent from working while it goes on asking its provider, which can take minutes.
 * Call what it returns when the agent has ended.
 */
export function tellTrouble(
  { sink }: LiveTurn,
  agentId: string,
  output: { readonly refusal?: string },
): () => Promise<void> {
  let step: ReturnType<typeof sink.createStep> | undefined;
  const settle = async () => {
    const told = step;
    step = undefined;
    const id = await told;
    if (id) await sink.patchStep(id, { status: output.refusal ? 'failed' : 'completed' });
  };
  const look = () => {
    const { refusal } = output;
    if (!refusal) return void settle();
    step ??= sink.createStep({
      type: 'tool_call',
      title: `${diagnose(agentId, refusal).summary} Trying again`,
      status: 'in_progress',
      agent: 'brimlet',
      refType: 'provider',
    });
  };
  const timer = setInterval(look, LOOK_MS);
  timer.unref();
  return () => {
    clearInterval(timer);
    return settle();
  };
}
