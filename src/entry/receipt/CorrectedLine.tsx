import {router} from 'expo-router';
import {dayInWords, qtyWithUnit} from '#/domain';
import type {ListedMaterial} from '#/ledger/stock/materials';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Muted} from '#/ui/kit/Text';
import {qtyToInput} from '#/ui/numbers/typed-numbers';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {correctionOf} from './corrected-purchase';
import type {ReceiptLine} from './receipt-lines';

type CorrectedLineProps = {
  line: ReceiptLine;
  material: ListedMaterial | undefined;
  /** Of the document, or on which it was told. */
  day: string;
  onChange: (changed: Partial<ReceiptLine>) => void;
  onNew: () => void;
};

/** «Изоленты было не две, а пять», or what went back to the shop: it belongs where it was bought, and is no purchase. */
export function CorrectedLine({line, material, day, onChange, onNew}: CorrectedLineProps) {
  const db = useWorkspaceDb();
  const unit = material?.unit ?? line.unit;
  const [found] = useDbQuery(() => correctionOf(db, line, unit, day), [db, line, unit, day]);
  const [was, is] = [found?.was ?? 0, found?.is ?? 0].map(qty => qtyWithUnit(qty, unit));
  if (found && found.was === found.is) return <Muted>{`Исправлено: ${is}.`}</Muted>;
  const about = line.corrects?.isReturn ? 'Возврат уменьшает закупку' : 'Вы поправляете закупку';
  const correct = ({purchase, is: next}: NonNullable<typeof found>) => {
    const qty = qtyToInput(next);
    onChange({qty, countedIn: unit, corrects: {purchase}});
    const params = {editId: purchase, materialId: line.target, qty};
    router.push({pathname: '/purchase/new', params});
  };
  return (
    <>
      <Muted>
        {found
          ? `${about}: ${dayInWords(found.day)}.`
          : `${about}, но такой нет: выберите материал или сначала проведите ту закупку.`}
      </Muted>
      {found && <Button title={`Исправить: ${was} → ${is}`} onPress={() => correct(found)} />}
      <Button title="Это новая покупка" kind="secondary" onPress={onNew} />
    </>
  );
}
