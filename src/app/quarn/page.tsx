import { redirect } from 'next/navigation';

/** Building starts with what there is. */
export default function Page() {
  redirect('/quarn/dashboard');
}
