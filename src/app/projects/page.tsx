/*
 * Renders the same projects page as an organization's route, but without an `organizationId`.
 */
import { ProjectsPage } from '@/src/components/organization/projects-page';

export default function Page() {
  return <ProjectsPage />;
}
