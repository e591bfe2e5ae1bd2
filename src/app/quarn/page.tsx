import { RequestPage } from '@/src/components/home/request-page';

/** Building starts with what was just asked for, else with what there is. */
export default function Page() {
  return <RequestPage destination="quarn" otherwise="/quarn/dashboard" />;
}
