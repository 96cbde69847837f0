/*
 * Shows, before acceptance, the material cards the owner picked earlier for the same names, and
 * lets him change them. The earlier picks decide which lines appear, and the current ones are
 * handed on to the choices.
 */
import {nameableMaterials} from '#/ledger/stock/cards-by-name';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Card} from '#/ui/kit/Card';
import {Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import type {Picks} from './material-choices';
import {knownLines} from './material-choices';
import {MaterialChoices} from './MaterialChoices';

export const AS_CHOSEN_BEFORE = 'Материал бригады - как вы выбрали раньше:';

type KnownMaterialsProps = {
  req: OwnerRequest;
  known: Picks;
  choices: Picks;
  busy: boolean;
  onChange: (choices: Picks) => void;
};

/** Before an acceptance: which of his cards the owner has chosen for the same names before. */
export function KnownMaterials({known, ...props}: KnownMaterialsProps) {
  const db = useWorkspaceDb();
  const [live] = useDbQuery(() => nameableMaterials(db), [db], {still: true});
  const lines = knownLines(props.req, live, known);
  // Without a line to show, the whole card goes, or its heading would stand over nothing.
  if (lines.length === 0) return null;
  return (
    <Card>
      <Muted>{AS_CHOSEN_BEFORE}</Muted>
      <MaterialChoices {...props} materials={live} lines={lines} />
    </Card>
  );
}
