/*
 * Spreads the awaited path parameters, so the design sections receive `projectId`.
 */
import { DesignSections } from '@/src/components/design/design-page';

export default async function Page({ params }: { params: Promise<{ projectId: string }> }) {
  return <DesignSections {...(await params)} />;
}
