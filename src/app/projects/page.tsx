import { ProjectsPage } from '@/src/components/dashboard/projects-page';

export default function Page() {
  return <ProjectsPage />;
}
