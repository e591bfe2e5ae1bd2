/*
 * Opens the workflow editor for `?id=`; only `?choose=start` turns `choosesStart` on.
 */
import { EditorPage } from '@/src/components/workflow/editor-page';

export default async function Page({
  searchParams,
}: {
  searchParams: Promise<{ id?: string; choose?: string }>;
}) {
  const { id, choose } = await searchParams;
  // The key mounts a new editor for another `id`, so no state carries over between workflows.
  return <EditorPage key={id} workflowId={id} choosesStart={choose === 'start'} />;
}
