/**
 * Returns once nothing is missing or the installation succeeded, and throws otherwise.
 */
export function needPrograms(names: string[]): void;
