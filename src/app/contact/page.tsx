/*
 * Serves the contact page at `/contact`, without passing it any props.
 */
import { ContactPage } from '@/src/components/contact/contact-page';

export default function Page() {
  return <ContactPage />;
}
