import { DesktopAgentTest } from '@/src/components/configuration/desktop-agent-test';

export default function Page() {
  return <DesktopAgentTest />;
}
