import { ProjectSettings } from '@/src/components/settings/project-settings';

export default function Page() {
  return <ProjectSettings />;
}
