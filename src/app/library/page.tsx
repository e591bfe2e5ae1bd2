/*
 * Serves the library page at `/library`, without passing it any props.
 */
import { LibraryPage } from '@/src/components/library/library-page';

export default function Page() {
  return <LibraryPage />;
}
