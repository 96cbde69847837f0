/** Asks for a full sending pass that first clears a conflict. Nothing is sent from this phone yet. */
export function requestTeamRetry(): void {}
