import { OrganizationsPage } from '@/src/components/dashboard/organizations-page';

export default function Page() {
  return <OrganizationsPage />;
}
