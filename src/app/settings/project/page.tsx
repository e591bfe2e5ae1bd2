/*
 * Serves the project settings at `/settings/project`, inside the settings frame.
 */
import { ProjectSettingsPage } from '@/src/components/settings/project-settings';

export default function Page() {
  return <ProjectSettingsPage />;
}
