/*
 * Turns stock sorted by place into the cards of a long list, the common warehouse first and the
 * objects after it. When the warehouse is short of a material, its line names the object that it
 * was likely taken from, and a tap opens a move already filled in. The guess is made while the
 * cards are built; the line then only chooses its text and where the tap leads.
 */
import {router} from 'expo-router';
import type {ReactElement} from 'react';
import {Fragment} from 'react';
import {tellApart} from '#/domain';
import type {listWarehouseByObject, StockLine} from '#/ledger/stock/warehouse';
import {cardSlices} from '#/ui/kit/Card';
import {ListItem} from '#/ui/kit/ListItem';
import {Muted, Title} from '#/ui/kit/Text';
import {qtyToInput} from '#/ui/numbers/typed-numbers';
import type {MemberMarks} from '#/widgets/crews/member-marks';
import {whereabouts} from '#/widgets/places/place-options';
import type {StockPlace} from './stock-texts';
import {lineQty, takenFrom} from './stock-texts';

/** The rows of a long screen: a card a place, with what lies there. */
export function placeRows(
  {general, objects}: ReturnType<typeof listWarehouseByObject>,
  marks: MemberMarks,
  lost: ReadonlySet<string>,
): ReactElement[] {
  // The empty id means the warehouse throughout: the line tests for it, and the suggested move
  // uses it as the destination.
  const warehouse = {id: '', name: 'Общий склад', isOwners: false, lines: general};
  const places = objects.map(({object_id: id, ...place}) => {
    return {...place, id, isOwners: marks.has(id)};
  });
  // Only the warehouse gets the other places and the lost purchases. Object cards fall back to
  // empty defaults, so no source is ever suggested for their shortages.
  return [
    ...placeCard(warehouse, 'Пусто.', places, lost),
    ...tellApart(places, place => marks.get(place.id)?.name ?? whereabouts(place)).flatMap(place =>
      placeCard(place, 'На объекте ничего нет.'),
    ),
  ];
}

function placeCard(
  {id, isOwners, name, lines}: StockPlace,
  empty: string,
  others: readonly StockPlace[] = [],
  lost: ReadonlySet<string> = new Set(),
): ReactElement[] {
  // Keys join place and material, since one material can have a line in several places.
  return cardSlices([
    <Fragment key={`place-${id}`}>
      <Title>{name}</Title>
      {lines.length === 0 && <Muted>{empty}</Muted>}
    </Fragment>,
    ...lines.map(line => (
      <PlaceLine
        key={`${id}-${line.material_id}`}
        line={line}
        from={id}
        isOwners={isOwners}
        isLost={lost.has(line.material_id)}
        taken={lost.has(line.material_id) ? null : takenFrom(line, others)}
      />
    )),
  ]);
}

type PlaceLineProps = {
  line: StockLine;
  from: string;
  isOwners: boolean;
  /** Its purchase was, with the former phone. */
  isLost: boolean;
  /**
   * Null when nothing is short, when the purchase was lost, or when no object has the material to
   * give.
   */
  taken: ReturnType<typeof takenFrom>;
};

function PlaceLine({line, from, isOwners, isLost, taken}: PlaceLineProps) {
  const {material_id: materialId, name, own} = line;
  // Only the user's own quantity counts, so a line can be short while the total on its right is
  // above zero.
  const isShort = own < 0;
  const short = taken
    ? `в минусе - если взяли с объекта «${taken.name}», переместите сюда`
    : isLost
      ? 'в минусе - внесите приход: он новее восстановленной копии'
      : 'в минусе - списали больше, чем было';
  // With the warehouse at -3 and 10 on the object, this suggests moving 3 from the object to the
  // warehouse. Otherwise only the material and its place are filled in.
  const move = taken
    ? {materialId, from: taken.id, to: '', qty: qtyToInput(taken.qty)}
    : {materialId, from};
  // A shortage without a known source has nothing to move, so the tap opens the material instead,
  // as it does for places marked as the owner's.
  return (
    <ListItem
      title={name}
      subtitle={isShort ? short : null}
      right={lineQty(line)}
      danger={isShort && from === ''}
      onPress={() =>
        isOwners || (isShort && !taken)
          ? router.push({pathname: '/material/[id]', params: {id: materialId}})
          : router.push({pathname: '/move/new', params: move})
      }
    />
  );
}
