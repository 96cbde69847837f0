/*
 * Turns a proposal of the assistant into an editable list and books it as one step. ProposedForm
 * gives the handoff to ProposedItems, which builds the starting fields and waits until the form
 * exists before drawing ItemsForm. From there the place and the lines live in the form's fields,
 * while the due dates are still read from the handoff. Saving goes through bookHandoff, with close
 * as the follow-up.
 */
import {bookHandoff} from '#/assistant/handoffs/handoffs';
import {proposedFields} from '#/assistant/handoffs/prefill';
import type {ProposalProps} from '#/assistant/handoffs/ProposedForm';
import {ProposedForm} from '#/assistant/handoffs/ProposedForm';
import {seedDeps} from '#/db/app-db';
import {listObjects} from '#/ledger/objects/objects';
import type {VoiceBuyDraft} from '#/recognition/voice-buys';
import {saveVoiceBuys} from '#/recognition/voice-buys';
import {BuyCard} from '#/recognition/voice/BuyCard';
import type {ChangeLine} from '#/recognition/voice/draft';
import {changedLine} from '#/ui/kit/line-key';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useSave} from '#/ui/hooks/useSave';
import {Card} from '#/ui/kit/Card';
import {Screen} from '#/ui/kit/Screen';
import {useWorkspaceDb} from '#/ui/workspace/context';
import type {FollowedForm} from '#/widgets/forms/useFollowedForm';
import {useFollowedForm} from '#/widgets/forms/useFollowedForm';
import {PlaceChoice} from '#/widgets/places/PlaceChoice';
import {SaveButton} from '#/widgets/places/SaveButton';

/** The items that the assistant proposes, to be checked and added together. */
export function DraftBuy({draft}: {draft: string}) {
  return (
    <ProposedForm id={draft} kind="buy_add" form={ProposedItems} done="Позиции уже добавлены" />
  );
}

function ProposedItems({handoff, close}: ProposalProps<'buy_add'>) {
  const {objectId, drafts} = handoff;
  const db = useWorkspaceDb();
  const form = useFollowedForm(() => ({start: proposedFields(db, objectId, drafts)}));
  // The form can be absent, and then nothing is drawn. Keeping the fields in a component of their
  // own lets ItemsForm read form.fields at once, without hooks that depend on a condition.
  return form && <ItemsForm handoff={handoff} close={close} form={form} />;
}

/**
 * The field types are derived from proposedFields, so a change of what it returns shows up here as
 * a type error.
 */
type ItemsFormProps = ProposalProps<'buy_add'> & {
  form: FollowedForm<{start: ReturnType<typeof proposedFields<VoiceBuyDraft>>}>;
};

function ItemsForm({handoff, close, form}: ItemsFormProps) {
  const db = useWorkspaceDb();
  const {place, lines} = form.fields;
  const [objects] = useDbQuery(() => listObjects(db), [db], {still: true});
  // One transaction covers the lines, so a failure halfway leaves none of them added. The lines
  // are passed whole, with the excluded ones too, and the message tells the number that
  // saveVoiceBuys returns, not the count on the button.
  const book = () => {
    const added = db.transaction(tx => saveVoiceBuys(tx, place ?? null, lines, seedDeps));
    return `добавлено ${added}`;
  };
  const save = useSave(() => bookHandoff(handoff, book), close);
  // Works from the old fields that form.change passes in rather than from the lines of this
  // render, so two quick edits don't overwrite each other.
  const changeLine: ChangeLine<VoiceBuyDraft> = (key, changed) =>
    form.change(old => ({...old, lines: changedLine(old.lines, key, changed)}));
  // With three lines and one of them excluded the button says (2). At 0 it is disabled, and so it
  // is while place is undefined, which means not chosen yet; null is a real choice, the warehouse.
  const count = lines.filter(line => line.include).length;
  // The due date of a card is found by its index in handoff.drafts, so the lines have to keep the
  // order of the drafts. Sorting or filtering them before the map would show dates of other items.
  return (
    <Screen>
      <Card>
        <PlaceChoice
          label="Для объекта"
          none="Склад"
          objects={objects}
          value={place}
          onChange={chosen => form.enter({place: chosen})}
        />
      </Card>
      {lines.map((line, index) => (
        <BuyCard
          key={line.key}
          line={line}
          hint={line.material_id ? 'со склада - закроется приходом' : 'новое название'}
          due={handoff.drafts[index]?.due_date ?? null}
          onChange={changeLine}
        />
      ))}
      <SaveButton
        place={place}
        title={count > 0 ? `Добавить в список (${count})` : 'Добавить в список'}
        icon="check"
        disabled={count === 0 || place === undefined}
        onPress={save}
      />
    </Screen>
  );
}
