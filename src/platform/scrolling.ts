import type {FlatList, View} from 'react-native';

/** A phone scrolls with the finger, and moves no focus under what floats over a screen's end. */
export const keepsFocusAbove = (_floating: number) => undefined;
export const wheelsMiddle = {};
export const dropFocus = () => {};

/** A phone's list knows where its rows are. */
export const bringToTop = (_list: FlatList | null, _row: View | undefined, _margin: number) => {};
