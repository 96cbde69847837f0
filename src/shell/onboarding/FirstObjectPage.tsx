/*
 * Asks for the first object's name and, if the user likes, its customer, keeping both in local
 * state and saving nothing itself. The caller gets either the typed input or null.
 */
import {useState} from 'react';
import type {ObjectInput} from '#/ledger/objects/objects';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {Screen} from '#/ui/kit/Screen';
import {Muted, Title} from '#/ui/kit/Text';

/**
 * With null the wizard creates nothing and goes to the tabs; with an input it saves the object and
 * opens it.
 */
type FirstObjectPageProps = {
  /** Called without an object when the user puts it off. */
  onDone: (object: ObjectInput | null) => void;
};

export function FirstObjectPage({onDone}: FirstObjectPageProps) {
  // Trimmed only to decide whether «Готово» is enabled: a name of spaces keeps it disabled, but a
  // valid one is handed on just as typed. An untouched customer is handed on as an empty string.
  const [name, setName] = useState('');
  const [customer_name, setCustomerName] = useState('');
  return (
    <Screen>
      <Title>Какой объект сейчас в работе?</Title>
      <Muted>Объект получит ваш прайс; цены на нём правятся отдельно.</Muted>
      <Card>
        <Field
          label="Название"
          placeholder="Красная 15, кв. 42"
          value={name}
          onChangeText={setName}
        />
        <Field
          label="Заказчик (необязательно)"
          value={customer_name}
          onChangeText={setCustomerName}
        />
      </Card>
      <Button
        title="Готово"
        disabled={name.trim() === ''}
        onPress={() => onDone({name, customer_name})}
      />
      <Button title="Объект добавлю позже" kind="secondary" onPress={() => onDone(null)} />
    </Screen>
  );
}
