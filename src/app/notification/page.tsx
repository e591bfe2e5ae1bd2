/*
 * Draws a banner from `?title=` and `?body=`, each empty text when absent.
 */
import { NotificationBanner } from '@/src/components/desktop-window/notification-banner';

export default async function NotificationPage({
  searchParams,
}: {
  searchParams: Promise<{ title?: string; body?: string }>;
}) {
  const { title = '', body = '' } = await searchParams;
  // A parameter given twice arrives as an array; `String` joins it, as in `a,b`.
  return <NotificationBanner title={String(title)} body={String(body)} />;
}
