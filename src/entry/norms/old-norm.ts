/*
 * After a norm is corrected, finds the write-offs made by its old quantity and asks whether to
 * correct them too. What was taken is split into work not yet in a report and work already in one,
 * since the latter can change only with a new version of the report. The dialog shows both totals
 * for each part and offers the answers that apply. The new norm has to be saved by the caller, as
 * only the write-offs are rewritten here.
 */
import type {Href} from 'expo-router';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {mapById, qtyWithUnit, totalQty} from '#/domain';
import type {TakenByNorm} from '#/ledger/output/recorded-norm';
import {takeByNewNorm, takenByOldNorm} from '#/ledger/output/recorded-norm';
import type {ListedNorm, Norm} from '#/ledger/prices/norms';
import {getMaterialOrThrow} from '#/ledger/stock/materials';
import type {DialogButton} from '#/ui/dialogs/app-alert';
import {appAlert} from '#/ui/dialogs/app-alert';
import {reportsRoute, reportsText} from '#/widgets/prices/old-price';

/**
 * Each side is renamed to qty, the field that totalQty adds up.
 */
const amounts = (taken: readonly TakenByNorm[]) => ({
  was: totalQty(taken.map(({was: qty}) => ({qty}))),
  now: totalQty(taken.map(({now: qty}) => ({qty}))),
});

type Write = {
  deps: ServiceDeps;
  /**
   * Has to return whether the write went through, as the reports are opened only on true.
   */
  attempt: (write: () => void) => boolean;
  open: (route: Href) => void;
};

/** Whoever mends a slip in a norm has often booked work by it, and billed some of that. */
export function askAboutTaken(
  db: Database,
  stored: ListedNorm,
  norm: Norm,
  {deps, attempt, open}: Write,
): void {
  const {id, material_id, material_name: name, material_unit: unit} = stored;
  // A norm moved to another work or material is no correction of a quantity, so nothing is looked
  // up for it.
  const isSame = norm.material_id === material_id && norm.work_type_id === stored.work_type_id;
  const taken = isSame ? takenByOldNorm(db, norm, stored.qty_per_unit) : [];
  if (taken.length === 0) return;
  const recorded = taken.filter(({report}) => !report);
  // Several write-offs may belong to one report; keyed by id, it is named and counted once.
  const reports = [...mapById(taken.flatMap(({report}) => report ?? [])).values()];
  const hasBoth = recorded.length > 0 && reports.length > 0;
  const correct = (meant: readonly TakenByNorm[]) =>
    attempt(() => takeByNewNorm(db, material_id, meant, deps));

  const textOf = (place: string, some: readonly TakenByNorm[]) => {
    const {was, now} = amounts(some);
    return `• ${place}: ${qtyWithUnit(was, unit)}, станет ${qtyWithUnit(now, unit)}`;
  };
  const billed = taken.filter(({report}) => report);
  const places = [
    recorded.length > 0 && textOf('записанная работа', recorded),
    reports.length > 0 && `${textOf(reportsText(db, reports), billed)} только с новой версией`,
  ];
  // Takes both parts together. With 13 kg booked at a norm of 1, a new norm of 10 gives 130, which
  // is 117 more and is compared with the stock.
  const {was, now} = amounts(taken);
  // A slip in the new one would ask for a receipt that there never was.
  const isBeyond = now > was && now - was > getMaterialOrThrow(db, material_id).stock_qty;
  const answers: (DialogButton | false)[] = [
    isBeyond && {
      text: 'Исправить норму',
      onPress: () => open({pathname: '/settings/norm', params: {id}}),
    },
    recorded.length > 0 && {
      text: 'Исправить и списанное',
      // Passes only the unreported part, so sent reports keep their quantities.
      onPress: () => void correct(recorded),
      ...(isBeyond && {style: 'destructive'}),
    },
    reports.length > 0 && {
      text: `Исправить ${hasBoth ? 'и ' : ''}${reports.length > 1 ? 'отправленные отчёты' : 'отправленный отчёт'}`,
      // Corrects the unreported part as well, and then opens the reports.
      onPress: () => correct(taken) && open(reportsRoute(reports)),
      style: 'destructive',
    },
    {text: 'Оставить', style: 'cancel'},
  ];
  appAlert(
    isBeyond ? 'Проверьте норму' : 'По прежней норме уже списано',
    [`«${name}»:`, ...places, isBeyond && 'Столько нет на складе и на объектах.']
      .filter(Boolean)
      .join('\n'),
    answers.flatMap(answer => answer || []),
  );
}
