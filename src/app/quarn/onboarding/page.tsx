/*
 * Serves the onboarding page at `/quarn/onboarding`, without passing it any props.
 */
import { OnboardingPage } from '@/src/components/onboarding/onboarding-page';

export default function Page() {
  return <OnboardingPage />;
}
