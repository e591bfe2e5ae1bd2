/*
 * Serves the home screen at `/home`, without setting an initial destination.
 */
import { BrimletHome } from '@/src/components/home/brimlet-home';

export default function Page() {
  return <BrimletHome />;
}
