export type Pause = () => Promise<void>;

/** Lets taps and drawing have their turn between two stretches of long work. */
export const giveWay: Pause = () => new Promise(resolve => setTimeout(resolve, 0));
