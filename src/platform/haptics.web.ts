/** Browsers allow a vibration only after a first touch, and many have none at all. */
function vibrate(milliseconds: number): void {
  if (typeof navigator.vibrate === 'function' && navigator.userActivation?.hasBeenActive) {
    navigator.vibrate(milliseconds);
  }
}

export function lightImpact(): void {
  vibrate(20);
}

export function selectionTick(): void {
  vibrate(10);
}
