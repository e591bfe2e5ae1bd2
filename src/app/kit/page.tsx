import { notFound } from 'next/navigation';
import { KitSheet } from '@/src/components/kit/kit-sheet';

/** Every control of the kit on one page, for those who draw with it. */
export default function Page() {
  if (process.env.NODE_ENV === 'production') notFound();
  return <KitSheet />;
}
