/** For what is swiped: on a phone a swipe presses nothing by itself. */
export const swipesWithoutPress = {};

/** For what scrolls sideways: a finger needs no scroll bar. */
export const scrollsSideways = {showsHorizontalScrollIndicator: false};
