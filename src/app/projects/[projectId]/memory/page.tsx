import { DecisionsPanel } from '@/src/components/projects/records/decisions-panel';

export default async function Page({ params }: { params: Promise<{ projectId: string }> }) {
  return (
    <div className="mx-auto w-full max-w-[56rem] px-8 pt-8 pb-12">
      <DecisionsPanel {...(await params)} />
    </div>
  );
}
