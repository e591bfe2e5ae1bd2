/*
 * Renders the projects page for the organization whose id is in the path.
 */
import { ProjectsPage } from '@/src/components/organization/projects-page';

export default async function Page({ params }: { params: Promise<{ organizationId: string }> }) {
  return <ProjectsPage organizationId={(await params).organizationId} />;
}
