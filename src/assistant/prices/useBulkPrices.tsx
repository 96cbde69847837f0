/*
 * Keeps the state of selecting works in a price list and carries an operation through to saved
 * prices. The hook returns a list and a bar for the caller to place, both null until start is
 * called. An action in the bar first opens a sheet for its figure, except the return to base,
 * which goes straight to review. Review turns the operation into lines for the confirm sheet, and
 * save hands those to applyBulk.
 */
import type {ReactNode} from 'react';
import {useCallback, useEffect, useMemo, useRef, useState} from 'react';
import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import type {PriceUpdate} from '#/ledger/prices/work-types';
import {onBackButton} from '#/platform/back-button';
import {appAlert} from '#/ui/dialogs/app-alert';
import {attempt} from '#/ui/errors/show-error';
import type {BulkAction} from './asked-op';
import {distinctUnits} from './asked-op';
import {applyBulk} from './bulk-prices';
import {BulkBar} from './BulkBar';
import {bulkNote, BulkConfirmSheet} from './BulkConfirmSheet';
import {BulkList} from './BulkList';
import {BulkParamSheet} from './BulkParamSheet';
import type {BulkLine, BulkRow, PriceOp} from './price-ops';
import {bulkLines, filterRows, opLabel} from './price-ops';
import {toggleAll, toggleOne} from '#/ui/kit/selection';

type BulkPricesProps = {
  db: Database;
  /** The object whose price list is shown; null for the default one. */
  objectId: string | null;
  rows: readonly BulkRow[];
  /** The prices may have changed: gets the default prices that were written. */
  onApplied?: (updates: PriceUpdate[]) => void;
};

type BulkPrices = {
  selecting: boolean;
  start: () => void;
  /** Takes the place of the whole scrolling screen while selecting. */
  list: ReactNode;
  /** Stands under the list. */
  bar: ReactNode;
};

/**
 * Either the question for an action's figure or the lines to confirm. One state holds both steps,
 * so the two sheets can't be open together; the property that is present tells them apart.
 */
type OpenSheet = {ask: BulkAction} | {op: PriceOp; lines: BulkLine[]};

/** Changes many prices of one price list at once. */
export function useBulkPrices({db, objectId, rows, onApplied}: BulkPricesProps): BulkPrices {
  const [selecting, setSelecting] = useState(false);
  const [selected, setSelected] = useState<ReadonlySet<string>>(new Set());
  const [query, setQuery] = useState('');
  const [sheet, setSheet] = useState<OpenSheet | null>(null);
  const visible = useMemo(() => filterRows(rows, query), [rows, query]);
  const written = useRef<readonly BulkLine[]>(null);
  // Taken from all rows, not just the visible ones: a work that the search hides stays selected
  // and is changed with the rest.
  const chosen = rows.filter(row => selected.has(row.key));

  // Needs a stable identity, or the back button effect below would subscribe again on every
  // render.
  const finish = useCallback(() => {
    setSelecting(false);
    setSelected(new Set());
    setQuery('');
    setSheet(null);
  }, []);
  // What onBackButton returns becomes the effect's cleanup, which React runs when selecting ends
  // or the component unmounts.
  useEffect(() => (selecting ? onBackButton(finish) : undefined), [selecting, finish]);
  const toggle = useCallback((key: string) => setSelected(old => toggleOne(old, key)), []);

  const start = () => setSelecting(true);
  // Must stay below every hook, since React needs the same hooks called on each render.
  if (!selecting) return {selecting, start, list: null, bar: null};

  const hasBase = rows.some(row => row.base !== null);
  // The label of the return to base. It is null on a default list where no row has an earlier
  // price to go back to.
  const base = objectId !== null ? 'Как в основном' : hasBase ? 'Прежние цены' : null;
  const review = (op: PriceOp) => {
    const lines = bulkLines(rows, selected, op);
    if (lines.length > 0) {
      setSheet({op, lines});
    } else {
      const old = objectId === null ? 'прежняя' : 'как в основном прайсе';
      const there = op.kind === 'base' ? old : 'такая';
      appAlert('Ничего не изменится', `У выбранных работ цена уже ${there}.`);
    }
  };
  const save = (lines: readonly BulkLine[]) => {
    // A second press can come before the sheet is gone.
    if (written.current === lines) return;
    // Compared by identity and set before the write. A new review builds a new array, so another
    // try after a failure isn't blocked.
    written.current = lines;
    let updates: PriceUpdate[] = [];
    const isSaved = attempt(() => {
      updates = applyBulk(db, objectId, lines, seedDeps);
    });
    if (isSaved) finish();
    else setSheet(null);
    // Runs after a failed save too, then with an empty list, so the caller can refresh rows that
    // turned out stale.
    onApplied?.(updates);
  };
  const closeSheet = () => setSheet(null);
  return {
    selecting,
    start,
    list: (
      <BulkList
        rows={visible}
        selected={selected}
        query={query}
        onQuery={setQuery}
        onToggle={toggle}
        onToggleAll={() =>
          setSelected(old =>
            toggleAll(
              visible.map(row => row.key),
              old,
            ),
          )
        }
      />
    ),
    bar: (
      <>
        <BulkBar
          count={chosen.length}
          base={base}
          onAction={kind => (kind === 'base' ? review({kind}) : setSheet({ask: kind}))}
          onDone={finish}
        />
        {sheet && 'ask' in sheet && (
          <BulkParamSheet
            action={sheet.ask}
            count={chosen.length}
            units={distinctUnits(chosen)}
            onNext={review}
            onClose={closeSheet}
          />
        )}
        {sheet && 'op' in sheet && (
          <BulkConfirmSheet
            title={(sheet.op.kind === 'base' && base) || opLabel(sheet.op)}
            note={bulkNote(db, objectId)}
            lines={sheet.lines}
            onChange={lines => setSheet({op: sheet.op, lines})}
            onSave={() => save(sheet.lines)}
            onClose={closeSheet}
          />
        )}
      </>
    ),
  };
}
