/** A phone scrolls with the finger, and moves no focus under what floats over a screen's end. */
export const keepsFocusAbove = (_floating: number) => undefined;
export const wheelsMiddle = {};
