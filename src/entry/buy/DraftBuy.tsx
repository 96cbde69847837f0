import {useState} from 'react';
import {StyleSheet, View} from 'react-native';
import {finishHandoff, peekHandoff} from '#/assistant/handoffs';
import {seedDeps} from '#/db/app-db';
import {parseQty, toIsoDate} from '#/domain';
import {listObjects} from '#/ledger/objects/objects';
import {updateBuyReminder} from '#/notify/buy-reminder';
import type {VoiceBuyDraft} from '#/recognition/voice-buys';
import {dueOptions, saveVoiceBuys} from '#/recognition/voice-buys';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useSave} from '#/ui/hooks/useSave';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Choice} from '#/ui/kit/Choice';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {Field} from '#/ui/kit/Field';
import {Screen} from '#/ui/kit/Screen';
import {Body, Muted} from '#/ui/kit/Text';
import {AppSwitch} from '#/ui/kit/Toggle';
import {spacing, TAP_MIN} from '#/ui/theme';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {PlaceChoice} from '#/widgets/places/PlaceChoice';
import {BUY_SIDES} from './buy-form';

type Handoff = NonNullable<ReturnType<typeof readHandoff>>;

const readHandoff = (id: string) => peekHandoff(id, 'buy_add');

/** The items that the assistant proposes, to be checked and added together. */
export function DraftBuy({draft}: {draft: string}) {
  const [handoff] = useState(() => readHandoff(draft));
  return handoff ? (
    <ProposedItems handoff={handoff} />
  ) : (
    <EmptyScreen
      title="Предложение устарело"
      hint="Позиции уже добавлены или приложение перезапускалось - попросите ассистента ещё раз."
    />
  );
}

function ProposedItems({handoff: {id, objectId, drafts}}: {handoff: Handoff}) {
  const db = useWorkspaceDb();
  const [place, setPlace] = useState(objectId);
  const [lines, setLines] = useState<readonly VoiceBuyDraft[]>(drafts);
  const [objects] = useDbQuery(() => listObjects(db), [db]);
  const save = useSave(() => {
    const added = db.transaction(tx => saveVoiceBuys(tx, place, lines, seedDeps));
    updateBuyReminder();
    finishHandoff(id, `добавлено ${added}`);
  });
  const count = lines.filter(line => line.include).length;
  return (
    <Screen>
      <Card>
        <PlaceChoice
          label="Для объекта"
          none="Склад"
          objects={objects}
          value={place}
          onChange={setPlace}
        />
      </Card>
      {lines.map((line, index) => (
        <ProposedItem
          key={line.key}
          line={line}
          due={drafts[index]?.due_date ?? null}
          onChange={changed =>
            setLines(old =>
              old.map(other => (other.key === line.key ? {...other, ...changed} : other)),
            )
          }
        />
      ))}
      <Button
        title={count > 0 ? `Добавить в список (${count})` : 'Добавить в список'}
        icon="check"
        disabled={count === 0}
        onPress={save}
      />
    </Screen>
  );
}

type ProposedItemProps = {
  line: VoiceBuyDraft;
  /** The day that was proposed, which stays on offer. */
  due: string | null;
  onChange: (changed: Partial<VoiceBuyDraft>) => void;
};

function ProposedItem({line, due, onChange}: ProposedItemProps) {
  const {include, material_id, unit, who, qty, due_date} = line;
  const name = line.name || 'Без названия';
  return (
    <Card>
      <View style={styles.head}>
        <View style={styles.texts}>
          <Body bold>{name}</Body>
          <Muted>{material_id ? 'со склада - закроется приходом' : 'новое название'}</Muted>
        </View>
        <AppSwitch
          value={include}
          onValueChange={isOn => onChange({include: isOn})}
          accessibilityLabel={name}
        />
      </View>
      {include && (
        <>
          <Choice options={BUY_SIDES} value={who} onChange={side => onChange({who: side})} />
          <Field
            label={unit ? `Количество, ${unit}` : 'Количество'}
            value={qty}
            onChangeText={typed => onChange({qty: typed})}
            parse={parseQty}
          />
          <Choice
            label="Срок"
            options={dueOptions(toIsoDate(new Date()), due)}
            value={due_date ?? 'none'}
            onChange={day => onChange({due_date: day === 'none' ? null : day})}
          />
        </>
      )}
    </Card>
  );
}

const styles = StyleSheet.create({
  head: {flexDirection: 'row', alignItems: 'center', gap: spacing.md, minHeight: TAP_MIN},
  texts: {flex: 1},
});
