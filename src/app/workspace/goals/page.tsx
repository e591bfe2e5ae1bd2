import { GoalsPage } from '@/src/components/workspace/goals-page';

export default function Page() {
  return <GoalsPage />;
}
