import {Fragment} from 'react';
import {nameableMaterials} from '#/ledger/stock/cards-by-name';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Card} from '#/ui/kit/Card';
import {Body, Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import type {Picks} from './material-choices';
import {candidatesOf, choiceLines} from './material-choices';
import {MaterialButtons} from './MaterialButtons';

type ApplyErrorCardProps = {
  req: OwnerRequest;
  reason: string;
  choices: Picks;
  busy: boolean;
  onChange: (choices: Picks) => void;
};

/** Why an accepted request is not in the books, and the choices that may mend it. */
export function ApplyErrorCard({req, reason, choices, busy, onChange}: ApplyErrorCardProps) {
  const db = useWorkspaceDb();
  const [live] = useDbQuery(() => nameableMaterials(db), [db]);
  const outcome = (chosen: string | undefined) => {
    if (!chosen) return 'выберите свой материал';
    const name = live.find(({id}) => id === chosen)?.name ?? '';
    return `${req.kind === 'purchase' ? 'в справочнике' : 'списать'} «${name}»`;
  };
  return (
    <Card>
      <Body danger>{`Принято, не проведено: ${reason}`}</Body>
      {choiceLines(req, live).map(line => {
        const chosen = choices[line.key]?.existing;
        return (
          <Fragment key={line.key}>
            <Muted>{`«${line.name}» (${line.unit}): ${outcome(chosen)}`}</Muted>
            <MaterialButtons
              materials={candidatesOf(line, live).materials}
              withStock
              chosen={chosen}
              busy={busy}
              onChoose={existing => onChange({...choices, [line.key]: {existing}})}
            />
          </Fragment>
        );
      })}
    </Card>
  );
}
