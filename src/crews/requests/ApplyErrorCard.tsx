/*
 * Tells the owner why an accepted request was not posted and lets him pick materials for the lines
 * concerned. The reason stays here, while the request, the picks and the busy state pass straight
 * through to the choices below it.
 */
import {nameableMaterials} from '#/ledger/stock/cards-by-name';
import type {OwnerRequest} from '#/server/formats/team/requests';
import type {ApplyError} from '#/team/owner/apply/outcomes';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Card} from '#/ui/kit/Card';
import {Body} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import type {Picks} from './material-choices';
import {offeredChoices} from './material-choices';
import {MaterialChoices} from './MaterialChoices';

type ApplyErrorCardProps = {
  req: OwnerRequest;
  failure: ApplyError;
  /**
   * Held by the parent: a pick leaves through onChange and returns here, and the offered lines are
   * worked out again from it.
   */
  choices: Picks;
  busy: boolean;
  onChange: (choices: Picks) => void;
};

/** Why an accepted request is not in the books, and the choices that may mend it. */
export function ApplyErrorCard({failure, ...props}: ApplyErrorCardProps) {
  const db = useWorkspaceDb();
  const [live] = useDbQuery(() => nameableMaterials(db), [db], {still: true});
  return (
    <Card>
      <Body danger>{`Принято, не проведено: ${failure.reason}`}</Body>
      <MaterialChoices
        {...props}
        materials={live}
        lines={offeredChoices(props.req, live, failure, props.choices)}
        purchaseId={failure.purchaseId}
      />
    </Card>
  );
}
