/*
 * Draws the stock screen: action tiles, a note, three tabs and the receipt button, with the rows
 * of the chosen tab in a long list. The chosen tab decides what is read and drawn. Materials and
 * the count of things to buy are read on every tab, the stock by places only on its own. The buy
 * tab gives the list no rows and draws its cards among the children above them instead.
 */
import {router} from 'expo-router';
import {useEffect, useState} from 'react';
import {StyleSheet, Text, View} from 'react-native';
import {replacedAt} from '#/backup/entered-since';
import {nowIso} from '#/db/app-db';
import {formatRub, qtyWithUnit} from '#/domain';
import {openBuyCount} from '#/ledger/buying/buy-list';
import type {ListedMaterial} from '#/ledger/stock/materials';
import {listMaterials} from '#/ledger/stock/materials';
import {purchasesLost} from '#/ledger/stock/overdrawn';
import type {MaterialPlace} from '#/ledger/stock/warehouse';
import {listWarehouseByObject, materialPlaces} from '#/ledger/stock/warehouse';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useScreenRefresh} from '#/ui/hooks/useScreenRefresh';
import type {ActionTile} from '#/ui/kit/ActionTiles';
import {ActionTiles} from '#/ui/kit/ActionTiles';
import {Card} from '#/ui/kit/Card';
import {Fab} from '#/ui/kit/Fab';
import {FolderTabs} from '#/ui/kit/FolderTabs';
import {ListItem} from '#/ui/kit/ListItem';
import {LongScreen} from '#/ui/kit/LongScreen';
import {Money} from '#/ui/kit/Money';
import {Muted} from '#/ui/kit/Text';
import {spacing, type, usePalette} from '#/ui/theme';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {useMemberMarks} from '#/widgets/crews/member-marks';
import {OwnWarehouseNote} from '#/widgets/materials/OwnWarehouseNote';
import {BuyList} from './BuyList';
import {placeRows} from './ByPlaces';
import {lowCount, stockValue} from './material-groups';
import {useMaterialGroups} from './MaterialGroups';
import {materialSubtitle, materialTitle} from './stock-texts';

/**
 * Stands outside the component, as the tiles need nothing from it: each one only calls the router.
 */
const TILES: readonly ActionTile[] = [
  {
    icon: 'mic',
    label: 'Приход голосом',
    onPress: () => router.push({pathname: '/voice', params: {mode: 'receipt'}}),
  },
  {icon: 'pencil', label: 'Приход вручную', onPress: () => router.push('/purchase/new')},
  {icon: 'arrow-left-right', label: 'Переместить', onPress: () => router.push('/move/new')},
  {icon: 'trash-2', label: 'Списать', onPress: () => router.push('/writeoff/new')},
  {icon: 'plus', label: 'Новый материал', onPress: () => router.push('/material/new')},
  {icon: 'calendar', label: 'История', onPress: () => router.push('/stock-history')},
];

/**
 * These values are also the keys of the rows table below, so a new tab needs an entry there.
 */
type StockView = 'all' | 'places' | 'buy';

type WarehouseScreenProps = {
  /** "buy" opens the buy list. */
  view?: string;
  /** Changes with every opening, so that the same way here works twice. */
  at?: string;
};

export function WarehouseScreen({view: wanted, at}: WarehouseScreenProps) {
  const db = useWorkspaceDb();
  // Any other wanted value, or none, starts on the full list.
  const [view, setView] = useState<StockView>(wanted === 'buy' ? 'buy' : 'all');
  // The initial state covers only the first mount. If the user opens the buy list, goes to another
  // tab and follows the same link again, wanted is still 'buy' and only the changed at runs this
  // effect. Other values leave the tab as it is.
  useEffect(() => {
    if (wanted === 'buy') setView('buy');
  }, [wanted, at]);

  // Places become a plain object keyed by material id. A material without an entry gets undefined,
  // which its subtitle treats as no places.
  const [{materials, places}] = useDbQuery(
    () => ({materials: listMaterials(db), places: Object.fromEntries(materialPlaces(db))}),
    [db],
  );
  const [toBuy] = useDbQuery(() => openBuyCount(db), [db]);
  const marks = useMemberMarks();
  // The view is among the dependencies so that the read happens on switching to the tab; elsewhere
  // the result is null and costs no query. The lost purchases are read together with the lines
  // that they explain.
  const [byPlaces] = useDbQuery(
    () =>
      view === 'places'
        ? {...listWarehouseByObject(db), lost: purchasesLost(db, replacedAt(db, nowIso()))}
        : null,
    [db, view],
  );
  // Being a hook, this has to run on every render, whatever the tab, so the group rows exist even
  // while they aren't shown.
  const groups = useMaterialGroups(db, materials, material => (
    <MaterialItem key={material.id} material={material} places={places[material.id]} />
  ));
  const refresh = useScreenRefresh();
  // The check for null is needed even on the places tab, as the type of the query result doesn't
  // depend on the view.
  const rows = {
    all: groups,
    places: byPlaces ? placeRows(byPlaces, marks, byPlaces.lost) : [],
    buy: [],
  }[view];
  return (
    <>
      <LongScreen rows={rows} bottom="fab" onRefresh={refresh}>
        <ActionTiles tiles={TILES} />
        <OwnWarehouseNote />
        <FolderTabs<StockView>
          options={[
            {value: 'all', label: 'Всего'},
            {value: 'places', label: 'По местам'},
            {value: 'buy', label: 'Купить', count: toBuy},
          ]}
          value={view}
          onChange={setView}
        />
        {materials.length > 0 && view !== 'buy' && <StockSummary materials={materials} />}
        {view === 'all' && materials.length === 0 && (
          <Card>
            <Muted>Номенклатура пуста.</Muted>
          </Card>
        )}
        {view === 'places' && (
          <Muted>Тап по материалу - переместить (склад ↔ объект, объект ↔ объект).</Muted>
        )}
        {view === 'buy' && <BuyList />}
      </LongScreen>
      <Fab
        title="Чек"
        main={{icon: 'camera', label: 'Чек на склад', onPress: () => router.push('/receipt')}}
      />
    </>
  );
}

/**
 * The value leaves out what belongs to customers and counts a shortage as zero, so a negative
 * balance doesn't lower the sum. The count of low materials appears only when there are some.
 */
function StockSummary({materials}: {materials: readonly ListedMaterial[]}) {
  const palette = usePalette();
  const low = lowCount(materials);
  return (
    <Card style={styles.summary}>
      <View style={styles.value}>
        <Muted>На складе</Muted>
        <Money value={formatRub(stockValue(materials))} size="lg" />
      </View>
      {low > 0 && (
        <View>
          <Muted>Заканчивается</Muted>
          <Text style={[type.moneyLg, {color: palette.minus}]}>{`${low} поз.`}</Text>
        </View>
      )}
    </Card>
  );
}

type MaterialItemProps = {material: ListedMaterial; places?: readonly MaterialPlace[]};

/**
 * A balance below zero is marked as danger even if the material isn't flagged as low.
 */
function MaterialItem({material, places}: MaterialItemProps) {
  const {id, stock_qty, unit, is_low} = material;
  return (
    <ListItem
      title={materialTitle(material)}
      subtitle={materialSubtitle(material, places)}
      right={qtyWithUnit(stock_qty, unit)}
      danger={is_low || stock_qty < 0}
      onPress={() => router.push({pathname: '/material/[id]', params: {id}})}
    />
  );
}

/**
 * Wrapping lets the low count drop under the value when a large sum leaves no room beside it; the
 * maximum width keeps that sum within the card.
 */
const styles = StyleSheet.create({
  summary: {flexDirection: 'row', flexWrap: 'wrap', columnGap: spacing.md},
  value: {flexGrow: 1, maxWidth: '100%'},
});
