/*
 * Serves the daemon monitor at `/settings/daemon-monitor`, inside the settings frame.
 */
import { DaemonMonitor } from '@/src/components/settings/daemon-monitor';

export default function Page() {
  return <DaemonMonitor />;
}
