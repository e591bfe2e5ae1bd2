'use client';

import Link from 'next/link';
import { withoutAddress } from '@/common/apps/without-address.pure';
import type { AppRecord } from '@/common/records/app';
import { quarnAppHref } from '@/src/components/common/page-links.pure';
import { Button } from '@/src/components/kit';

const BUTTON: Partial<Record<string, string>> = { phones: 'Open Phones', installers: 'Open Installers' };

/** Beside the state of a publish that went well and that nobody can open: where the app reaches its people instead. */
export function NoAddress({
  projectId,
  app: { id, type },
}: {
  projectId: string;
  app: Pick<AppRecord, 'id' | 'type'>;
}) {
  const { words, panel } = withoutAddress(type);
  return (
    <div className="space-y-2">
      <p className="max-w-prose text-muted-foreground text-sm">{words}</p>
      {panel ? (
        <Button asChild size="xs" variant="outline">
          <Link href={quarnAppHref(id, { projectId, panel })}>{BUTTON[panel]}</Link>
        </Button>
      ) : null}
    </div>
  );
}
