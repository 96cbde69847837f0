/*
 * Shows one line of the report and lets the user edit its quantity, price and room, leave it out
 * or remove it. The typed texts live in the card, while the line itself belongs to the editor: a
 * change goes through `changeLines` and comes back as a new `line` prop, which the texts then
 * follow. Actions that touch the books look the line up again by its uid when they run, write to
 * the database first and change the report after. The two hooks at the end hold those actions and
 * the questions that come before them.
 */
import {memo, useRef, useState} from 'react';
import {StyleSheet, View} from 'react-native';
import {seedDeps} from '#/db/app-db';
import {isAgreedSum, markAdjusted, parseQty, parseRubles, resetLinePrice} from '#/domain';
import {removePeriodWork, removeStockMaterial, writeOffAsBilled} from '#/reports/lines/additions';
import type {EditedLine} from '#/reports/lines/edited-lines';
import {
  askToRemoveWork,
  askToReturnMaterial,
  askToWriteOffAsBilled,
} from '#/reports/session/questions';
import {attempt} from '#/ui/errors/show-error';
import {Button} from '#/ui/kit/Button';
import {Field} from '#/ui/kit/Field';
import {Row} from '#/ui/kit/Row';
import {Body, Muted} from '#/ui/kit/Text';
import {Toggle} from '#/ui/kit/Toggle';
import {WarnCard} from '#/ui/kit/WarnCard';
import {spacing} from '#/ui/theme';
import {useWorkspaceActions, useWorkspaceDb} from '#/ui/workspace/context';
import {useEditor, useLineChange} from './editor-context';
import type {LineTexts} from './line-card';
import {
  followLine,
  lineCaption,
  lineControls,
  openLine,
  removalOf,
  setPriceText,
  setQtyText,
  settleTexts,
  writesOffOther,
} from './line-card';
import {leaveOut, replaceLine, takeOutWork, withoutLine} from './line-changes';
import {RoomChoice} from './RoomChoice';

type LineCardProps = {
  /**
   * A new object after each edit, while its uid stays the same. The card tells by identity that
   * the line has changed.
   */
  line: EditedLine;
  /** The markup of its section; extras have none. */
  percent: number;
  /** For one of which an own line may be. */
  rooms?: readonly string[];
};

/**
 * With `memo` a redraw of the parent skips the card while its line, percent and rooms are the same
 * objects or values. Lines that did not change should therefore keep their identity, or a long
 * report redraws every visible card on each keystroke.
 */
export const LineCard = memo(function LineCard({line, percent, rooms = []}: LineCardProps) {
  const changeLines = useLineChange();
  const remove = useRemoval(line);
  const offerWriteoff = useWriteoffOffer(line);
  // A ref, since it affects only what happens on blur and needs no redraw.
  const hasTypedQty = useRef(false);
  const [texts, setTexts] = useState(() => openLine(line));
  // Setting state during render makes React start the card again before it draws its children, so
  // the old texts are not shown with the new line. The texts that `followLine` returns must carry
  // this line, or the condition would stay true and the render would repeat without end.
  if (texts.line !== line) setTexts(followLine(texts, line));

  // Null means there is no new line to store. The report then keeps its last one, while the field
  // still shows what was typed.
  const change = (changed: EditedLine | null) => {
    if (changed) changeLines(lines => replaceLine(lines, changed));
  };
  // The text is stored even when it gives no line, so half-typed input is not wiped from the
  // field.
  const type = (typed: Partial<LineTexts>, changed: EditedLine | null) => {
    setTexts({...texts, ...typed});
    change(changed);
  };
  const typeQty = (qty: string) => {
    hasTypedQty.current = true;
    type({qty}, setQtyText(line, qty));
  };
  const settle = () => setTexts(settleTexts);
  // Leaving the field is the moment to ask about the write-off, since asking during typing would
  // interrupt at each digit. The flag is cleared afterwards, so a later blur without typing does
  // not ask again.
  const settleQty = () => {
    settle();
    if (hasTypedQty.current) offerWriteoff();
    hasTypedQty.current = false;
  };
  // Switching back on bills the actual quantity, not the one typed before. With 12 done and 10
  // billed, off bills 0 and on bills 12.
  const switchIn = (on: boolean) => {
    setTexts({...texts, out: !on});
    change(markAdjusted({...line, qty_billed: on ? line.qty_fact : 0}));
  };
  const {out, qty, price} = texts;
  // Uses the `out` of the card rather than a billed quantity of 0, so typing 0 need not look the
  // same as switching the line out.
  const {ownPrice, removal, inReport, amount} = lineControls(line, percent, out);
  return (
    <WarnCard when={line.is_adjusted}>
      <View>
        <Body bold>{line.name}</Body>
        {line.zone && !isAgreedSum(line) ? <Muted>{line.zone}</Muted> : null}
        <Muted>{lineCaption(line)}</Muted>
      </View>
      {!out && (
        <View style={styles.fields}>
          <View style={styles.field}>
            <Field
              label={`В отчёте, ${line.unit}`}
              value={qty}
              onChangeText={typeQty}
              onBlur={settleQty}
              parse={parseQty}
            />
          </View>
          <View style={styles.field}>
            <Field
              label="Цена, ₽"
              value={price}
              onChangeText={typed => type({price: typed}, setPriceText(line, typed))}
              onBlur={settle}
              parse={parseRubles}
            />
          </View>
        </View>
      )}
      {isAgreedSum(line) && (
        <RoomChoice
          rooms={rooms}
          value={line.zone}
          onChange={room => change({...line, zone: room ?? undefined})}
        />
      )}
      {ownPrice && 'note' in ownPrice && <Muted>{ownPrice.note}</Muted>}
      {ownPrice && 'button' in ownPrice && (
        <Button
          title={ownPrice.button}
          kind="secondary"
          onPress={() => change(resetLinePrice(line, percent))}
        />
      )}
      {inReport && <Toggle label={inReport.label} value={inReport.on} onChange={switchIn} />}
      {removal && <Button title={removal} kind="danger" onPress={remove} />}
      {amount && <Row label="Сумма в отчёте" value={amount} />}
    </WarnCard>
  );
});

/** The line as it is at the moment of a press or an answer. */
function useCurrentLine({uid}: EditedLine): () => EditedLine | undefined {
  const {now} = useEditor();
  // Undefined once the line is gone. The uid is used because an alert may be answered after the
  // line object has been replaced.
  return () => now().lines.find(line => line.uid === uid);
}

/** Asks whether the material that the line wrote off was mistyped as well. */
function useWriteoffOffer(line: EditedLine): () => void {
  const db = useWorkspaceDb();
  const {appAlert} = useWorkspaceActions();
  const {now} = useEditor();
  const changeLines = useLineChange();
  const current = useCurrentLine(line);
  // Runs on the answer, so the quantity is the one billed at that moment. The line that the
  // database call returns replaces the one in the report, which keeps the two in step.
  const correct = () => {
    const corrected = current();
    if (!corrected) return;
    attempt(() => {
      const written = writeOffAsBilled(db, now().objectId, corrected, seedDeps);
      changeLines(lines => replaceLine(lines, written));
    });
  };
  return () => {
    const typed = current();
    // Asked only if the line wrote off a quantity that `writesOffOther` finds to differ; otherwise
    // leaving the field has no further effect.
    if (typed && writesOffOther(typed)) askToWriteOffAsBilled(appAlert, typed, correct);
  };
}

/** Takes back what the line has put into the books, once the user agrees. */
function useRemoval(shown: EditedLine): () => void {
  const {uid} = shown;
  const db = useWorkspaceDb();
  const {appAlert} = useWorkspaceActions();
  const changeLines = useLineChange();
  const current = useCurrentLine(shown);

  // `removed` tells `takeOutWork` what the database call did, so the books must be changed before
  // the report.
  const removeWork = () => {
    const line = current();
    if (!line) return;
    attempt(() => {
      const removed = removePeriodWork(db, line, seedDeps);
      changeLines(lines => takeOutWork(lines, line, removed));
    });
  };
  // The stock entry is undone first. If that throws, the line stays in the report and the removal
  // can be tried again.
  const returnMaterial = () => {
    const line = current();
    if (!line) return;
    attempt(() => {
      removeStockMaterial(db, line, seedDeps);
      changeLines(lines => withoutLine(lines, uid));
    });
  };
  return () => {
    const line = current();
    if (!line) return;
    // Work and material stand in the books, so both ask first. A plain line is left out at once
    // with no question, as nothing in the database changes.
    switch (removalOf(line)) {
      case 'work':
        return askToRemoveWork(appAlert, line, removeWork);
      case 'material':
        return askToReturnMaterial(appAlert, line, returnMaterial);
      case 'line':
        return changeLines(lines => leaveOut(lines, line));
    }
  };
}

/**
 * `flex-end` keeps the two inputs level when a long unit wraps one of the labels.
 */
const styles = StyleSheet.create({
  fields: {flexDirection: 'row', alignItems: 'flex-end', gap: spacing.sm},
  field: {flex: 1},
});
