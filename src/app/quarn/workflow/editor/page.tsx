import { EditorPage } from '@/src/components/workflow/editor-page';

export default async function Page({ searchParams }: { searchParams: Promise<{ id?: string }> }) {
  const { id } = await searchParams;
  return <EditorPage workflowId={id} />;
}
