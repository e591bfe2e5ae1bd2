import { FilesystemConfigurationPage } from '@/src/components/configuration/filesystem-configuration';

export default function Page() {
  return <FilesystemConfigurationPage />;
}
