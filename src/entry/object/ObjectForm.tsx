import {useState} from 'react';
import type {BuildingObject, ObjectInput, ObjectTextField} from '#/ledger/objects/objects';
import {OBJECT_TEXT_FIELDS} from '#/ledger/objects/objects';
import {DateField} from '#/ui/dates/DateField';
import type {DateState} from '#/ui/dates/useRuDate';
import {useOptionalRuDate} from '#/ui/dates/useRuDate';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {Muted} from '#/ui/kit/Text';

type ObjectFormProps = {
  /** The object to edit; none for a new one. */
  initial?: BuildingObject;
  submitTitle: string;
  /** Judges what was typed: the form takes anything. */
  onSubmit: (input: ObjectInput) => void;
  /** On a crew member's phone the owner of the object gives its name, address and customer. */
  ownerFields?: boolean;
};

export function ObjectForm({initial, submitTitle, onSubmit, ownerFields}: ObjectFormProps) {
  const [texts, setTexts] = useState(
    () =>
      Object.fromEntries(OBJECT_TEXT_FIELDS.map(name => [name, initial?.[name] ?? ''])) as Record<
        ObjectTextField,
        string
      >,
  );
  const start = useOptionalRuDate(initial?.start_date ?? null);
  const end = useOptionalRuDate(initial?.end_date ?? null);
  const field = (name: ObjectTextField) => ({
    value: texts[name],
    onChangeText: (text: string) => setTexts(old => ({...old, [name]: text})),
  });
  return (
    <>
      <Card>
        {ownerFields ? (
          <Muted>
            {`Объект бригады: ${[texts.name, texts.address].filter(Boolean).join(', ')}. Название и адрес задаёт заказчик - владелец бригады.`}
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
          </>
        )}
        <Field label="Прораб" {...field('foreman_name')} />
        <Field label="Телефон прораба" keyboardType="phone-pad" {...field('foreman_phone')} />
        <DateField label="Начало работ" state={start} />
        <DateField label="Окончание по договору" state={end} />
        <Muted>
          Сроки необязательны. На карточке рядом - факт по выработке; срок прошёл, а объект в работе
          - подсветим.
        </Muted>
        <Field label="Заметка" multiline {...field('note')} />
      </Card>
      <Button
        title={submitTitle}
        onPress={() => onSubmit({...texts, start_date: typedDate(start), end_date: typedDate(end)})}
      />
    </>
  );
}

/** A wrong date goes as it was typed, for the refusal to name it; an empty field is no date. */
function typedDate({iso, text}: DateState): string | null {
  return iso ?? (text || null);
}
