/*
 * Builds the question cards that let one answer settle many rows of a price list under review.
 * Each card comes with a test telling which rows wait for it, and its answer goes to `onChange` as
 * a function of the old rows, so it is applied to the rows as they stand by then and not to those
 * the card was built from. The questions are derived anew from `rows` on each call and hold no
 * state of their own.
 */
import type {ReactElement} from 'react';
import type {ReviewRow} from '#/domain';
import {workUnits} from '#/domain';
import {Card} from '#/ui/kit/Card';
import {Choice} from '#/ui/kit/Choice';
import {SpacedRow} from '#/ui/kit/SpacedRow';
import type {SourceNames} from './price-import';
import {awaitsPrice, NOWHERE} from './review-row';
import {
  headingAnswers,
  headingTitle,
  LIKELY_UNITS,
  placeLabel,
  placeTitle,
  unitTitle,
} from './review-texts';
import type {HeadingAnswer} from './shared-answers';
import {
  answerHeading,
  answerPlace,
  answerUnit,
  columnTaken,
  headingQuestions,
  placeQuestions,
  priceColumns,
  takeColumn,
  unitQuestion,
} from './shared-answers';

interface SharedQuestion {
  key: string;
  /** Whether the row waits for this answer. */
  asks: (row: ReviewRow) => boolean;
  card: ReactElement;
}

type Edit = (edit: (old: readonly ReviewRow[]) => readonly ReviewRow[]) => void;

type Option<T> = {value: T; label: string};

/**
 * `T` ties the options, the chosen value and the callback together, so a card can't report a value
 * of another type than it offers.
 */
function question<T extends string>(
  key: string,
  asks: SharedQuestion['asks'],
  choice: {
    label: string;
    options: readonly Option<T>[];
    value: T | null;
    onChange: (value: T) => void;
  },
): SharedQuestion {
  // The key sits on the outermost element, because callers receive the cards as items of a list.
  const card = (
    <SpacedRow key={key}>
      <Card>
        <Choice {...choice} />
      </Card>
    </SpacedRow>
  );
  return {key, asks, card};
}

/** What one answer settles for many rows. */
export function sharedQuestions(
  rows: readonly ReviewRow[],
  onChange: Edit,
  files: SourceNames = {},
): SharedQuestion[] {
  const columns = priceColumns(rows);
  const byColumn = question('columns', awaitsPrice, {
    label: 'В списке несколько цен. Какую взять?',
    options: columns.map(column => ({value: column, label: column})),
    value: columnTaken(rows),
    onChange: column => onChange(old => old.map(row => takeColumn(row, column))),
  });
  // `includes` compares by identity: a copied row no longer matches, so after an edit the
  // questions must be built from the new rows.
  const byHeading = headingQuestions(rows).map(asked =>
    question<HeadingAnswer>(`heading:${asked.heading}`, row => asked.rows.includes(row), {
      label: headingTitle(asked),
      options: headingAnswers(asked),
      value: asked.answer,
      onChange: answer => onChange(old => answerHeading(old, asked.heading, answer)),
    }),
  );
  // File names reach the title only when there are at least two place questions; with one there is
  // nothing to tell apart.
  const pages = placeQuestions(rows);
  const byPlace = pages.map((asked, page) =>
    question<string>(`place:${page}`, row => asked.rows.includes(row), {
      label: placeTitle(asked, pages.length > 1 ? files : {}),
      options: [...asked.headings, NOWHERE].map(value => ({value, label: placeLabel(value)})),
      value: asked.answer,
      onChange: heading => onChange(old => answerPlace(old, asked, heading)),
    }),
  );
  const unmeasured = unitQuestion(rows);
  const units = workUnits().map(unit => ({value: unit, label: unit}));
  const byUnit = question('units', row => unmeasured.open.includes(row), {
    label: unitTitle(unmeasured.count),
    options: unmeasured.hinted > 0 ? [{value: '', label: LIKELY_UNITS}, ...units] : units,
    value: unmeasured.answer,
    // A choice that names no unit reaches `answerUnit` as null.
    onChange: unit => onChange(old => answerUnit(old, unit || null)),
  });
  // The column and unit questions are built in any case, and left out here when they have nothing
  // to ask.
  return [
    ...(columns.length > 0 ? [byColumn] : []),
    ...byPlace,
    ...byHeading,
    ...(unmeasured.count > 0 ? [byUnit] : []),
  ];
}
