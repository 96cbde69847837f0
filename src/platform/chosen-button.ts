/** What tells a screen reader whether a button stands for the chosen one of several. */
export const chosenButton = (isChosen: boolean) => ({'aria-selected': isChosen});
