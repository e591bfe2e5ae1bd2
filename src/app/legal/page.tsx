/*
 * Serves the legal page at `/legal`, without passing it any props.
 */
import { LegalPage } from '@/src/components/settings/legal-page';

export default function Page() {
  return <LegalPage />;
}
