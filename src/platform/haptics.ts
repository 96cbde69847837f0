import {ImpactFeedbackStyle, impactAsync, selectionAsync} from 'expo-haptics';

/** A phone without a vibration motor refuses the call: nothing the user should hear of. */
function ignore() {}

export function lightImpact(): void {
  impactAsync(ImpactFeedbackStyle.Light).catch(ignore);
}

export function selectionTick(): void {
  selectionAsync().catch(ignore);
}
