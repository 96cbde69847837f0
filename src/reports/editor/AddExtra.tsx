/*
 * Lets the user add a line to the report that does not come from the books, in three steps: a
 * button, a list of choices and a form. Which step is drawn follows from the panel state alone: no
 * choices means closed, choices without a form means the list. The form is read into a report line
 * on each render, and a press on the button checks that line against the books before it is added.
 * Adding it remembers the extra in the database, changes the lines of the report and closes the
 * panel, in that order.
 */
import {seedDeps} from '#/db/app-db';
import type {Money, ReportLine} from '#/domain';
import {formatRub, isAgreedSum, parseQty, parseRubles, percentOfMaterial} from '#/domain';
import {askDespite} from '#/ui/dialogs/ask-despite';
import {attempt} from '#/ui/errors/show-error';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {ListItem} from '#/ui/kit/ListItem';
import {Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {useEditor, useLineChange, usePanel} from './editor-context';
import type {ExtraForm} from './extra-form';
import {
  choiceNote,
  discountForm,
  extraForm,
  formNote,
  readExtra,
  roomOf,
  typedExtra,
} from './extra-form';
import type {ExtraChoice} from './extras';
import {countedAlready, listExtraChoices, rememberExtra} from './extras';
import {addLine} from './line-changes';
import {PanelHead} from './PanelHead';
import {RoomChoice} from './RoomChoice';

interface ExtraPanel {
  /** Null while the panel is closed. */
  choices: readonly ExtraChoice[] | null;
  /**
   * Null while the list of choices is shown. The form holds the texts as typed, and `readExtra`
   * makes a line of them.
   */
  form: ExtraForm | null;
}

const CLOSED: ExtraPanel = {choices: null, form: null};

type AddExtraProps = {materialsBilled: Money; rooms: readonly string[]};

/** A charge that the books know nothing of. */
export function AddExtra({materialsBilled, rooms}: AddExtraProps) {
  const db = useWorkspaceDb();
  const {now} = useEditor();
  const changeLines = useLineChange();
  // `change` takes only the fields that differ and leaves the others. Going back with a null form
  // therefore finds the choices still there.
  const [{choices, form}, change] = usePanel(
    'extra',
    CLOSED,
    typed => typed.form && typedExtra(typed.form),
  );
  // A null choice starts a line of the user's own. The billed materials are passed along as they
  // stand at this press, so a form that is already open is not filled anew when they change.
  const choose = (choice: ExtraChoice | null) => change({form: extraForm(choice, materialsBilled)});
  if (!choices) {
    return (
      <Button
        title="Добавить строку сверх учёта"
        icon="plus"
        kind="secondary"
        onPress={() => change({choices: listExtraChoices(db)})}
      />
    );
  }
  if (!form) {
    return (
      <Card>
        <PanelHead title="Что добавить?" onPress={() => change(CLOSED)} />
        {choices.map(choice => (
          <ListItem
            key={`${choice.name} ${choice.unit} ${choice.mode}`}
            title={choice.name}
            subtitle={choiceNote(choice)}
            right={choice.price ? formatRub(choice.price) : null}
            onPress={() => choose(choice)}
          />
        ))}
        <ListItem title="Скидка" onPress={() => change({form: discountForm()})} />
        <ListItem title="Своя строка" onPress={() => choose(null)} />
      </Card>
    );
  }
  // Gives a field its value and its handler. Typing 3 into the quantity stores a copy of the form
  // with qty 3, and the spread keeps the other texts and the room.
  const typing = (name: 'name' | 'unit' | 'qty' | 'price') => ({
    value: form[name],
    onChangeText: (typed: string) => change({form: {...form, [name]: typed}}),
  });
  // Closing comes last, so if either step before it throws, the form stays open with what was
  // typed.
  const add = (line: ReportLine) => {
    const {name, unit, price_billed: price} = line;
    // Remembered first: a failure must not leave the line to be added a second time.
    attempt(() => {
      rememberExtra(db, {name, unit, price, percent: percentOfMaterial(line)}, seedDeps);
      changeLines(lines => addLine(lines, line));
      change(CLOSED);
    });
  };
  // Falsy until the form can be read as a line, which keeps the button disabled.
  const line = readExtra(form, rooms);
  const addIfMeant = () => {
    if (!line) return;
    // The object is read at the moment of the press, and the doubts are looked up anew each time.
    const doubts = countedAlready(db, now().objectId, line);
    const proceed = {text: 'Добавить всё равно', onPress: () => add(line)};
    // The doubts do not forbid the line: the answer in `proceed` adds the very line that was
    // checked.
    askDespite('Оплата уже учтена', doubts, proceed);
  };
  // The room choice is hidden only once the form reads as a line that is not an agreed sum. Before
  // that the kind of line is still open, so the choice stays.
  return (
    <Card>
      <PanelHead back title="Строка сверх учёта" onPress={() => change({form: null})} />
      {formNote(form) && <Muted>{formNote(form)}</Muted>}
      <Field label="Наименование" {...typing('name')} />
      <Field label="Ед." {...typing('unit')} />
      <Field label="Кол-во" parse={parseQty} {...typing('qty')} />
      <Field label="Цена, ₽" parse={parseRubles} {...typing('price')} />
      {(!line || isAgreedSum(line)) && (
        <RoomChoice
          rooms={rooms}
          value={roomOf(form, rooms)}
          onChange={room => change({form: {...form, room}})}
        />
      )}
      <Button title="Добавить в отчёт" disabled={!line} onPress={addIfMeant} />
    </Card>
  );
}
