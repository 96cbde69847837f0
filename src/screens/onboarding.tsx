/*
 * Shows the onboarding screen, which takes nothing from the address.
 */
import {OnboardingScreen} from '#/shell/onboarding/OnboardingScreen';

export default function OnboardingPage() {
  return <OnboardingScreen />;
}
