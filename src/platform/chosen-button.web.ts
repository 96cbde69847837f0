/** Browsers know no selected buttons, only pressed ones. */
export const chosenButton = (isChosen: boolean) => ({'aria-pressed': isChosen});
