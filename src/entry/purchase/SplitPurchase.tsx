/*
 * Lets some lines of a stored purchase be marked for another place. Closed, it is a single menu
 * row; opened, it shows a toggle for each line, a choice of place and the button that hands both
 * to `onSplit`. The split itself is up to the caller: here there are just the marks and the place,
 * and they are kept in local state.
 */
import {useState} from 'react';
import {formatQty, nearestKopeck, timesPrice} from '#/domain';
import {atOnePrice} from '#/entry/receipt/paid-sum';
import type {PurchaseForEdit} from '#/ledger/buying/purchase-edits';
import type {Material} from '#/ledger/stock/materials';
import type {PlaceId} from '#/ledger/stock/places';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {MenuGroup} from '#/ui/kit/MenuGroup';
import {Muted, Title} from '#/ui/kit/Text';
import {Toggle} from '#/ui/kit/Toggle';
import type {ChosenPlace, NamedObject} from '#/widgets/places/place-options';
import {PlaceChoice} from '#/widgets/places/PlaceChoice';
import {canSplit} from './purchase-form';

type SplitPurchaseProps = {
  saved: PurchaseForEdit;
  materials: readonly Material[];
  objects: readonly NamedObject[];
  onSplit: (itemIds: string[], place: PlaceId) => void;
};

/** Parts a stored purchase between two places. */
export function SplitPurchase({saved, materials, objects, onSplit}: SplitPurchaseProps) {
  const {purchase} = saved;
  // A row here may stand for several stored items, whose ids are in `parts`. Marks are kept by the
  // row's own `id`, so they must be turned back into item ids before they leave.
  const items = atOnePrice(saved.items);
  const [isOpen, setOpen] = useState(false);
  // Cancelling just closes the card: the marks and the place are still there when it is opened
  // again.
  const [marked, setMarked] = useState<ReadonlySet<string>>(new Set());
  // Undefined means that nothing is chosen yet. The warehouse is a choice of its own, so test for
  // undefined and not for a falsy value.
  const [place, setPlace] = useState<ChosenPlace>();

  const mark = (id: string, isMarked: boolean) => {
    // A copy, because React compares state by reference: the same set changed in place would not
    // be drawn anew.
    const next = new Set(marked);
    if (isMarked) next.add(id);
    else next.delete(id);
    setMarked(next);
  };
  if (!isOpen) {
    return (
      <MenuGroup
        rows={[
          {
            icon: 'split',
            title: 'Разделить на два места',
            hint: 'Часть позиций - на другой объект или склад',
            onPress: () => setOpen(true),
          },
        ]}
      />
    );
  }
  return (
    <Card>
      <Title>Разделить чек</Title>
      <Muted>
        Отмеченные позиции станут отдельной закупкой в выбранном месте (фото то же), расход в ДДС
        разделится по суммам. Делится сохранённый чек - правки выше сначала сохраните.
      </Muted>
      {items.map(({id, material_id, qty, price}) => {
        const name = materials.find(material => material.id === material_id)?.name ?? 'материал';
        return (
          <Toggle
            key={id}
            label={`${name} · ${formatQty(qty)}${timesPrice(nearestKopeck(price))}`}
            value={marked.has(id)}
            onChange={isMarked => mark(id, isMarked)}
          />
        );
      })}
      <PlaceChoice
        label="Куда отмеченные"
        none="На склад"
        objects={objects}
        except={purchase.object_id}
        value={place}
        onChange={setPlace}
      />
      <Button
        title="Разделить"
        disabled={!canSplit(marked, items, place)}
        onPress={() => {
          // A marked row gives all the items behind it. If one row stands for items a and b, both
          // ids go to `onSplit`.
          const parted = items.filter(({id}) => marked.has(id)).flatMap(({parts}) => parts);
          if (place !== undefined) onSplit(parted, place);
        }}
      />
      <Button title="Отмена" kind="secondary" onPress={() => setOpen(false)} />
    </Card>
  );
}
