type FocusNamed = (question: string) => boolean;

/** The screen that opened last is the one before the user. */
const screens: FocusNamed[] = [];

export function joinScreens(focus: FocusNamed): () => void {
  screens.unshift(focus);
  return () => void screens.splice(screens.indexOf(focus), 1);
}

/** Puts the cursor into the field whose figure a question names. */
export const focusNamed = (question: string): boolean => screens.some(focus => focus(question));

interface Figure {
  'aria-label'?: string;
  value?: string;
}

const closeUp = (text: string): string => text.replace(/\s/g, '');

/** The field with the first figure that a question names: «Указано 04.02.2026», «12 м²» of «Объём, м²». */
export function figureNamed<Field extends Figure>(
  question: string,
  fields: readonly Field[],
): Field | undefined {
  // Names of materials are full of figures.
  const text = closeUp(question.replace(/«[^»]*»/g, ' '));
  const figures = [...text.matchAll(/\d+(?:[.,]\d+)*/g)];
  return figures
    .flatMap(({0: figure, index}) =>
      fields.filter(({value = '', 'aria-label': label = ''}) => {
        const [unit = ''] = /(?<=, )\S+$/.exec(label) ?? [];
        return closeUp(value) === figure && text.startsWith(unit, index + figure.length);
      }),
    )
    .at(0);
}
