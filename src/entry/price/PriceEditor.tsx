/*
 * Draws a price list whose lines are edited in place, with one field open at most. The open field
 * is kept as a line id and a field name, while the input holds its own text until it is submitted,
 * left or unmounted. Through the finishTyping ref the input lends its finish function to the list,
 * and presses on other controls of the lines call it first and go on only if it returns true. A
 * price the parent refuses keeps the input open.
 */
import type {ReactElement, ReactNode, RefObject} from 'react';
import {useEffect, useRef, useState} from 'react';
import type {TextInputProps} from 'react-native';
import {StyleSheet, Text, View} from 'react-native';
import type {Money} from '#/domain';
import {formatRub, inLine, kopecksToInput, parseRubles, perUnit} from '#/domain';
import {keepsFocus} from '#/platform/keyboard';
import {appAlert, currentDialog} from '#/ui/dialogs/app-alert';
import {askDespite} from '#/ui/dialogs/ask-despite';
import {cardSlices} from '#/ui/kit/Card';
import {IconButton} from '#/ui/kit/IconButton';
import {Input} from '#/ui/kit/Input';
import {LongScreen} from '#/ui/kit/LongScreen';
import {fading, Pressable} from '#/ui/kit/Pressable';
import {LONG_PRESS_MS} from '#/ui/kit/PressRow';
import type {ScreenOptions} from '#/ui/kit/ScreenFrame';
import {Muted} from '#/ui/kit/Text';
import {TextLink} from '#/ui/kit/TextLink';
import {fs, spacing, tabular, TAP_MIN, type, usePalette} from '#/ui/theme';
import type {EditorLine} from './price-lines';

type PriceEditorProps = ScreenOptions & {
  lines: readonly EditorLine[];
  /** Tells whether the price was taken. */
  onSave: (lineId: string, price: Money) => boolean;
  /** What to ask before that. */
  doubtOf: (line: EditorLine, price: Money) => string | null;
  /**
   * Called by the bin and by a long press. The editor asks nothing itself, so any confirmation is
   * up to the parent.
   */
  onRemove: (line: EditorLine) => void;
  onRename: (lineId: string, name: string) => void;
  /** Whom a new name concerns. */
  renameHint: string;
  /** Stands at the top. */
  children?: ReactNode;
  /** Rows of the same list, between `children` and the lines. */
  above: readonly ReactElement[];
  foot?: ReactNode;
};

/**
 * A single value serves the whole list, so opening one field closes the other.
 */
type OpenField = {lineId: string; field: 'price' | 'name'};

/** A screen with a price list of any length, edited in place: one price or name at a time. */
export function PriceEditor({
  lines,
  onSave,
  doubtOf,
  onRemove,
  onRename,
  renameHint,
  above,
  ...screen
}: PriceEditorProps) {
  const [open, setOpen] = useState<OpenField | null>(null);
  const close = () => setOpen(null);
  // A ref rather than state, because the input replaces the function after each of its renders and
  // the list must not redraw for that. With no input open it gives true, and presses act at once.
  const finishTyping = useRef(() => true);
  /** What is being typed elsewhere in the list comes first, and stays open when it is refused. */
  const afterTyping = (act: () => void) => () => {
    if (finishTyping.current()) act();
  };
  const takePrice = (line: EditorLine, text: string): boolean => {
    const price = parseRubles(text);
    // Only null is refused here; a parsed 0 would go on to doubtOf like other amounts.
    if (price === null) {
      appAlert('Цена', 'Введите сумму в рублях, например 90 или 90,50');
      return false;
    }
    // Tells only what happened before this method returns. If the save waits for an answer in the
    // dialog, the input gets false and stays open, and a later press on the save button closes it
    // through setOpen.
    let isTaken = false;
    const onPress = () => {
      isTaken = onSave(line.id, price);
      if (isTaken) setOpen(null);
    };
    const doubt = doubtOf(line, price);
    const proceed = {text: 'Сохранить всё равно', onPress};
    askDespite('Проверьте цену', doubt ? [doubt] : [], proceed, {mend: 'Исправить'});
    return isTaken;
  };
  // Closes the field first and reports true whatever the rename comes to, so a name does not hold
  // up the next action. Trimming serves only the comparison: adding a space at the end changes
  // nothing, but a real change is passed on exactly as typed.
  const takeName = ({id, name}: EditorLine, text: string): boolean => {
    setOpen(null);
    if (text.trim() !== name) onRename(id, text);
    return true;
  };
  const rows = lines.map(line => {
    const {id, name, unit, price, hint, action} = line;
    const typing = open?.lineId === id ? open.field : null;
    const remove = afterTyping(() => onRemove(line));
    const edit = (field: OpenField['field']) => afterTyping(() => setOpen({lineId: id, field}));
    // Spread on the row and again on the name, because the inner Pressable takes the touch and the
    // row would not notice a long press there.
    const hold = {onLongPress: remove, delayLongPress: LONG_PRESS_MS};
    const about = <Muted>{inLine(perUnit(unit), hint)}</Muted>;
    // The row is pressable only for the long press, so it is kept out of the tab order and the
    // accessibility tree, where the name, the price and the bin stand for themselves. While one of
    // its fields is open, the line drops the long press.
    return (
      <Pressable
        key={id}
        accessible={false}
        focusable={false}
        tabIndex={-1}
        {...(!typing && {...hold, ...keepsFocus})}
        style={styles.line}
      >
        <View style={[styles.work, {flexBasis: typing === 'name' ? '100%' : fs(150)}]}>
          {typing === 'name' ? (
            <>
              <InlineInput
                name="Название работы"
                initial={name}
                onLeft={close}
                onDone={text => takeName(line, text)}
                finishTyping={finishTyping}
              />
              <Muted>{renameHint}</Muted>
              {about}
            </>
          ) : (
            <WorkName name={name} {...hold} onPress={edit('name')}>
              {about}
            </WorkName>
          )}
          {action && typing !== 'price' && (
            <TextLink title={action.label} onPress={afterTyping(action.onPress)} />
          )}
        </View>
        {typing === 'price' ? (
          <InlineInput
            name={`Цена «${name}», ₽`}
            initial={kopecksToInput(price)}
            onLeft={close}
            onDone={text => takePrice(line, text)}
            finishTyping={finishTyping}
            keyboardType="decimal-pad"
            style={styles.priceInput}
          />
        ) : (
          <View style={styles.price}>
            <Price name={name} price={price} onPress={edit('price')} />
            <IconButton
              quiet
              icon="trash-2"
              label={`Убрать «${name}»`}
              onPress={remove}
              style={styles.bin}
            />
          </View>
        )}
      </Pressable>
    );
  });
  return <LongScreen rows={[...above, ...cardSlices(rows)]} {...screen} />;
}

type InlineInputProps = Pick<TextInputProps, 'keyboardType' | 'style'> & {
  name: string;
  initial: string;
  /** Takes the text; false keeps the input open. */
  onDone: (text: string) => boolean;
  /** Nothing was typed, and nothing may be written: the line may have changed meanwhile. */
  onLeft: () => void;
  /** Lets whoever opens another field finish this one first. */
  finishTyping: RefObject<() => boolean>;
};

function InlineInput({name, initial, onDone, onLeft, finishTyping, ...input}: InlineInputProps) {
  const [typed, setTyped] = useState<string | null>(null);
  // An untouched field follows initial, even if the line changes. A cleared one is an empty
  // string, which ?? keeps, so the old text does not jump back.
  const text = typed ?? initial;
  const isDone = useRef(false);
  // The last text given to onDone, whether it was taken or refused.
  const judged = useRef<string | null>(null);
  // The result tells whether another action may go ahead. While a dialog is open the text is not
  // judged again, and an unfinished field answers false.
  const finish = () => {
    // Enter leaves the field as well, and so does the dialog that refuses its text.
    if (isDone.current || currentDialog()) return isDone.current;
    if (typed === null) {
      isDone.current = true;
      onLeft();
    } else {
      // Noted before the call, because onDone can lead to this input being unmounted. If 900 is
      // saved from the doubt dialog, the field closes, and the cleanup below finds 900 already
      // judged and does not save it twice.
      judged.current = text;
      isDone.current = onDone(text);
    }
    return isDone.current;
  };
  // The cleanup on unmount belongs to the first render and would see its stale text; this ref
  // gives it the newest text and finish.
  const latest = useRef({typed, finish});
  // Has no dependency list on purpose: it must run after each render so that finishTyping works
  // with the text typed last.
  useEffect(() => {
    latest.current = {typed, finish};
    finishTyping.current = finish;
  });
  useEffect(
    () => () => {
      // React runs the cleanups of a commit before its new effects, so a field opened in the same
      // commit still registers its own finish after this reset.
      finishTyping.current = () => true;
      // A phone goes back without telling the field that it is being left.
      const left = latest.current;
      // Untouched and blank text is dropped. A refused 90 is not submitted again, but if it was
      // changed to 95 before leaving, 95 is.
      if (left.typed?.trim() && left.typed !== judged.current) left.finish();
    },
    [finishTyping],
  );
  return (
    <Input
      {...input}
      autoFocus
      aria-label={name}
      value={text}
      onChangeText={setTyped}
      onSubmitEditing={finish}
      onBlur={finish}
    />
  );
}

type WorkNameProps = {
  name: string;
  children: ReactNode;
  onPress: () => void;
  onLongPress: () => void;
  delayLongPress: number;
};

/**
 * The children sit inside the same button, so a tap on the unit or the hint opens the name as
 * well.
 */
function WorkName({name, children, ...rename}: WorkNameProps) {
  const palette = usePalette();
  return (
    <Pressable
      {...rename}
      role="button"
      aria-label={`Переименовать «${name}»`}
      style={fading(styles.name)}
    >
      <Text style={[type.body, {color: palette.ink}]}>{name}</Text>
      {children}
    </Pressable>
  );
}

/**
 * The label includes the work's name, since lines with equal amounts would otherwise sound alike
 * to a screen reader.
 */
function Price({name, price, onPress}: {name: string; price: Money; onPress: () => void}) {
  const palette = usePalette();
  return (
    <Pressable
      role="button"
      aria-label={`Цена «${name}»: ${formatRub(price)}`}
      onPress={onPress}
      style={fading(styles.amount)}
    >
      <Text style={[type.bodyStrong, tabular, {color: palette.bronzeLink}]}>
        {formatRub(price)}
      </Text>
    </Pressable>
  );
}

/**
 * The wrapping works together with the flexBasis set in the editor: at 100%, while a name is
 * typed, the work fills a row of its own and the price moves below it.
 */
const styles = StyleSheet.create({
  line: {
    flexDirection: 'row',
    flexWrap: 'wrap',
    alignItems: 'center',
    justifyContent: 'flex-end',
    minHeight: TAP_MIN,
  },
  // Large text and a name being typed take the line for themselves.
  work: {flexGrow: 1, flexShrink: 1, paddingVertical: 2},
  price: {flexDirection: 'row', alignItems: 'center'},
  name: {minHeight: TAP_MIN, justifyContent: 'center'},
  amount: {minHeight: TAP_MIN, justifyContent: 'center', paddingLeft: spacing.sm},
  priceInput: {width: 132, marginLeft: spacing.sm, textAlign: 'right'},
  bin: {marginRight: -spacing.md},
});
