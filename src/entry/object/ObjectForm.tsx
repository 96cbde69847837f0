/*
 * Draws the entry fields of an object and hands what was typed to the caller as an `ObjectInput`.
 * The text is kept in the `form` that is passed in: a field reads its value from `form.fields` and
 * writes back through `form.enter`. Only the press on the button turns the entry into input,
 * through `readObject`. With `ownerFields` one line of text stands in for the name, address and
 * customer, while the foreman, the dates and the note can still be typed.
 */
import type {ObjectInput} from '#/ledger/objects/objects';
import {DateField} from '#/ui/dates/DateField';
import {dateState} from '#/ui/dates/useRuDate';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {Muted} from '#/ui/kit/Text';
import type {FormFields} from '#/widgets/forms/useNewForm';
import type {ObjectEntry} from './object-fields';
import {readObject} from './object-fields';

type ObjectFormProps = {
  form: FormFields<ObjectEntry>;
  submitTitle: string;
  /** Judges what was typed: the form takes anything. */
  onSubmit: (input: ObjectInput) => void;
  /** On a crew member's phone the owner of the object gives its name, address and customer. */
  ownerFields?: boolean;
};

export function ObjectForm({form, submitTitle, onSubmit, ownerFields}: ObjectFormProps) {
  const {fields} = form;
  // Spread into a Field, it ties that field to one key of the entry: typing passes on a patch with
  // that key alone.
  const field = (name: keyof ObjectEntry) => ({
    value: fields[name],
    onChangeText: (text: string) => form.enter({[name]: text}),
  });
  // Gives a DateField the same tie as the text fields have, so a date too is kept as text in the
  // entry.
  const date = (name: 'start_date' | 'end_date') => {
    const {value, onChangeText} = field(name);
    return dateState(value, onChangeText);
  };
  // Where `ownerFields` hides inputs, their values still go through `readObject` with the rest, as
  // the form holds them.
  return (
    <>
      <Card>
        {ownerFields ? (
          <Muted>
            {`Объект бригады: ${[fields.name, fields.address].filter(Boolean).join(', ')}. Название и адрес задаёт заказчик - владелец бригады.`}
          </Muted>
        ) : (
          <>
            <Field label="Название *" placeholder="Красная 15, кв. 42" {...field('name')} />
            <Field label="Адрес" {...field('address')} />
            <Field label="Заказчик" {...field('customer_name')} />
            <Field
              label="Телефон заказчика"
              keyboardType="phone-pad"
              {...field('customer_phone')}
            />
            <Muted>
              Каждому заказчику - свой объект: отчёты, оплаты и долг считаются по объекту.
            </Muted>
          </>
        )}
        <Field label="Прораб" {...field('foreman_name')} />
        <Field label="Телефон прораба" keyboardType="phone-pad" {...field('foreman_phone')} />
        <DateField label="Начало работ" state={date('start_date')} mayLieAhead />
        <DateField label="Окончание по договору" state={date('end_date')} mayLieAhead />
        <Muted>
          Сроки необязательны. На карточке рядом - факт по выработке; срок прошёл, а объект в работе
          - подсветим.
        </Muted>
        <Field label="Заметка" multiline {...field('note')} />
      </Card>
      <Button title={submitTitle} onPress={() => onSubmit(readObject(fields))} />
    </>
  );
}
