/*
 * Lets the user choose how consumables are counted and explains the current choice. The mode is
 * read from the workspace database and a choice is written back there. No copy is kept in the
 * component, so the selected option and the explanation beneath it both follow what the query
 * returns.
 */
import {seedDeps} from '#/db/app-db';
import {getConsumablesMode, setSetting} from '#/db/settings';
import type {ConsumablesMode} from '#/domain';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Card} from '#/ui/kit/Card';
import {Choice} from '#/ui/kit/Choice';
import {Muted, Title} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';

const MODES: readonly {value: ConsumablesMode; label: string}[] = [
  {value: 'items', label: 'Позициями'},
  {value: 'monthly_sum', label: 'Суммой'},
];

/**
 * The key type makes a new mode fail to compile until it has a text here; MODES has no such check.
 */
const EXPLANATIONS: Record<ConsumablesMode, string> = {
  items: 'Расходка списывается по нормам вместе с материалом и входит в маржу объекта.',
  monthly_sum:
    'Расходка не списывается позициями: заносите её расходом в ДДС (категория «Расходка») - она вычитается из маржи месяца.',
};

/** How consumables are counted in these books. */
export function ConsumablesCard() {
  const db = useWorkspaceDb();
  const [mode] = useDbQuery(() => getConsumablesMode(db));
  const choose = (next: ConsumablesMode) =>
    void attempt(() => setSetting(db, 'consumables_mode', next, seedDeps));
  return (
    <Card>
      <Title>Расходка</Title>
      <Muted>Перчатки, биты, диски</Muted>
      <Choice options={MODES} value={mode} onChange={choose} />
      <Muted>{EXPLANATIONS[mode]}</Muted>
    </Card>
  );
}
