/*
 * Shows the margin of a chosen period as a total with its grid, then a row for each object that
 * the reading returns. The chosen tab is the sheet's only state: changing it reads the money and
 * the objects again for the new period. Those two results feed the card on top, the list and the
 * notes, and a press on a row leaves the sheet for that object.
 */
import {Fragment, useState} from 'react';
import {formatRub} from '#/domain';
import {explainMargin} from '#/entry/margin/explain-margin';
import {periodMoney} from '#/ledger/money/home-money';
import type {ObjectMargin, PeriodKey} from '#/ledger/money/margin';
import {marginByObject, PERIOD_LABEL, periodOf} from '#/ledger/money/margin';
import {
  MARGIN_QUESTION,
  marginCells,
  marginNotes,
  NO_MARGIN_ROWS,
  objectMarginNote,
} from '#/ledger/money/margin-texts';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Card, cardSlices} from '#/ui/kit/Card';
import {FolderTabs} from '#/ui/kit/FolderTabs';
import {LetterAvatar} from '#/ui/kit/LetterAvatar';
import {ListItem} from '#/ui/kit/ListItem';
import {LongScreen} from '#/ui/kit/LongScreen';
import {Money} from '#/ui/kit/Money';
import {SheetHeader} from '#/ui/kit/SheetHeader';
import {StatGrid} from '#/ui/kit/StatGrid';
import {Muted, Title} from '#/ui/kit/Text';
import {TextLink} from '#/ui/kit/TextLink';
import {fromSheet} from '#/ui/navigation/from-sheet';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {OwnWarehouseNote} from '#/widgets/materials/OwnWarehouseNote';

/**
 * `Object.entries` types its keys as plain strings, hence the cast; the tabs stand in the order of
 * `PERIOD_LABEL`.
 */
const PERIODS = Object.entries(PERIOD_LABEL).map(([value, label]) => ({
  value: value as PeriodKey,
  label,
}));

/** The margin of a period, and what each object brought to it. */
export function MarginSheet() {
  const db = useWorkspaceDb();
  const [key, setKey] = useState<PeriodKey>('month');
  // Both readings share one period, so the total and the rows cover the same days. The date is
  // taken inside the query, so a later reading goes by the day on which it runs.
  const [{money, objects}] = useDbQuery(() => {
    const period = periodOf(key, new Date());
    return {money: periodMoney(db, period), objects: marginByObject(db, period)};
  }, [db, key]);
  // Built once and placed once: under the last object's row, or in the card that stands in for an
  // empty list. The text serves as the key, so the notes must differ from each other.
  const notes = marginNotes(money, objects).map(note => <Muted key={note}>{note}</Muted>);
  return (
    <LongScreen
      rows={cardSlices(
        objects.map((object, index) => (
          <Fragment key={object.id}>
            <ObjectRow object={object} />
            {index === objects.length - 1 && notes}
          </Fragment>
        )),
      )}
      foot={
        <>
          {objects.length === 0 && (
            <Card>
              <Muted>{NO_MARGIN_ROWS}</Muted>
              {notes}
            </Card>
          )}
          <TextLink title={MARGIN_QUESTION} onPress={() => explainMargin('month')} />
        </>
      }
    >
      <SheetHeader title="Маржа" />
      <FolderTabs options={PERIODS} value={key} onChange={setKey} />
      <Card>
        <Money value={formatRub(money.margin)} />
        <StatGrid labelBelow cells={marginCells(money)} />
        <OwnWarehouseNote />
      </Card>
      <Title>По объектам</Title>
    </LongScreen>
  );
}

/**
 * A margin of exactly zero keeps the neutral tone; only a loss is coloured.
 */
function ObjectRow({object}: {object: ObjectMargin}) {
  const {id, name, margin} = object;
  return (
    <ListItem
      leading={<LetterAvatar name={name} size={40} />}
      title={name}
      subtitle={objectMarginNote(object)}
      right={formatRub(margin)}
      rightTone={margin < 0 ? 'minus' : 'neutral'}
      onPress={() => fromSheet({pathname: '/object/[id]', params: {id}})}
    />
  );
}
