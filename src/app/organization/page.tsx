/*
 * Serves the organizations page at `/organization`, without passing it any props.
 */
import { OrganizationsPage } from '@/src/components/organization/organizations-page';

export default function Page() {
  return <OrganizationsPage />;
}
