'use client';

import { useSearchParams } from 'next/navigation';
import { Tabs, TabsContent, TabsList, TabsTrigger } from '@/src/components/kit';
import { BrandPanel } from './brand-panel';
import { DesignSurface } from './design-surface';
import { ImageGenerationPanel } from './image-generation-panel';
import { useBrand } from './use-brand';

const COLUMN = 'mx-auto w-full max-w-[56rem] px-8 pt-6 pb-12';

/** How a project looks: its pages, the brand they follow, and pictures for them. */
export function DesignSections({ projectId }: { projectId: string }) {
  return <Sections key={projectId} projectId={projectId} />;
}

function Sections({ projectId }: { projectId: string }) {
  // The address says what is open, so that a reload and going back lead there.
  const asked = useSearchParams().get('tab');
  const tab = asked === 'brand' || asked === 'images' ? asked : 'board';
  const open = (next: string) => history.pushState(null, '', next === 'board' ? '?' : `?tab=${next}`);
  return (
    <Tabs value={tab} onValueChange={open} className="h-full">
      <h1 className="sr-only">Design</h1>
      <TabsList aria-label="Design" className="shrink-0 px-5">
        <TabsTrigger value="board">Board</TabsTrigger>
        <TabsTrigger value="brand">Brand</TabsTrigger>
        <TabsTrigger value="images">Images</TabsTrigger>
      </TabsList>
      {/* The board keeps its pages loaded, and what was made stays, while one looks at the others. */}
      <TabsContent value="board" forceMount hidden={tab !== 'board'}>
        <DesignSurface projectId={projectId} />
      </TabsContent>
      <TabsContent value="brand" forceMount hidden={tab !== 'brand'} className="overflow-y-auto">
        <div className={COLUMN}>
          <BrandPanel projectId={projectId} />
        </div>
      </TabsContent>
      <TabsContent value="images" forceMount hidden={tab !== 'images'} className="overflow-y-auto">
        <div className={COLUMN}>
          <Images projectId={projectId} />
        </div>
      </TabsContent>
    </Tabs>
  );
}

function Images({ projectId }: { projectId: string }) {
  const { brand } = useBrand(projectId);
  return <ImageGenerationPanel projectId={projectId} brand={brand} />;
}
