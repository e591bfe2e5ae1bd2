/*
 * Serves the filesystem configuration at `/configurations/filesystem`, without passing it any
 * props.
 */
import { FilesystemConfigurationPage } from '@/src/components/settings/configuration/filesystem-configuration';

export default function Page() {
  return <FilesystemConfigurationPage />;
}
