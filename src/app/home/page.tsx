import { Welcome } from '@/src/components/home/welcome';

export default function Page() {
  return <Welcome />;
}
