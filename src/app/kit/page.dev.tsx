import { KitSheet } from '@/src/components/kit/kit-sheet';

/** Every control of the kit on one page, for those who draw with it. Only a development run has it. */
export default function Page() {
  return <KitSheet />;
}
