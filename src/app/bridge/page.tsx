/*
 * Passes `?tab=` from the address to the bridge page, undefined when absent.
 */
import { BridgePage } from '@/src/components/settings/bridge/bridge-page';

export default async function Page({ searchParams }: { searchParams: Promise<{ tab?: string }> }) {
  return <BridgePage tab={(await searchParams).tab} />;
}
