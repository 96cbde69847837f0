/*
 * Lets the owner say which of his materials each given line of a request stands for. The picks
 * live with the caller as a map from line key to material id: a row receives its own pick, and a
 * press sends a whole new map up through onChange. A row offers its likely materials as buttons
 * and those of the same unit through a picker, while its caption tells what is chosen or what can
 * be done.
 */
import {router} from 'expo-router';
import {useState} from 'react';
import {elsewhere} from '#/ledger/stock/elsewhere';
import type {ListedMaterial} from '#/ledger/stock/materials';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {MaterialPicker} from '#/widgets/materials/MaterialPicker';
import type {ChoiceLine, Picks} from './material-choices';
import {candidatesOf} from './material-choices';
import {MaterialButtons} from './MaterialButtons';

type MaterialChoicesProps = {
  req: OwnerRequest;
  /** Those for which he may choose. */
  lines: readonly ChoiceLine[];
  /** The request for a purchase that may bring what is lacking. */
  purchaseId?: string;
  /** The owner's live materials. */
  materials: readonly ListedMaterial[];
  choices: Picks;
  busy: boolean;
  onChange: (choices: Picks) => void;
};

/** Which of the owner's materials the lines of a request mean. */
export function MaterialChoices(props: MaterialChoicesProps) {
  const {req, lines, purchaseId: id, choices, onChange, materials, busy} = props;
  return (
    <>
      {id && (
        <Button
          title="Открыть закупку"
          onPress={() => router.push({pathname: '/team/inbox/[id]', params: {id}})}
        />
      )}
      {lines.map(line => {
        const {[line.key]: choice, ...others} = choices;
        return (
          <LineChoice
            key={line.key}
            line={line}
            verb={req.kind === 'purchase' ? 'в справочнике' : 'списать'}
            chosen={choice?.existing}
            isOnItsWay={id !== undefined}
            onChoose={existing => onChange({...others, [line.key]: {existing}})}
            onTakeBack={() => onChange(others)}
            materials={materials}
            busy={busy}
          />
        );
      })}
    </>
  );
}

type LineChoiceProps = Pick<MaterialChoicesProps, 'materials' | 'busy'> & {
  line: ChoiceLine;
  verb: string;
  chosen: string | undefined;
  /** With a purchase of the crew. */
  isOnItsWay: boolean;
  onChoose: (materialId: string) => void;
  onTakeBack: () => void;
};

function LineChoice({line, verb, chosen, isOnItsWay, busy, ...rest}: LineChoiceProps) {
  const {materials, onChoose, onTakeBack} = rest;
  const db = useWorkspaceDb();
  // Nothing sets it back to false, so a picker once opened stays until the row unmounts.
  const [isSearching, setSearching] = useState(false);
  const [found] = useDbQuery(() => elsewhere(db, null), [db]);
  const likely = candidatesOf(line, materials).materials;
  // The picker over these opens by itself when nothing is likely. Otherwise a button opens it, and
  // only if there are more of them than likely ones: with 2 likely, 5 of the unit give the button
  // and 2 do not.
  const ofUnit = materials.filter(({unit}) => unit === line.unit);
  const secondary = {kind: 'secondary', disabled: busy} as const;

  // The order of the checks ranks the answers: a pick comes before the call to choose, and the
  // purchase on its way is named only when there is nothing to choose from.
  function outcome(): string {
    // An id that is no longer among the materials leaves the quotes empty instead of failing.
    if (chosen) return `${verb} «${materials.find(({id}) => id === chosen)?.name ?? ''}»`;
    if (likely.length + ofUnit.length > 0) return 'выберите свой материал';
    if (isOnItsWay) return 'придёт с закупкой бригады';
    return found ? `здесь такого нет. ${found}` : 'у вас такого нет - оформите приход на объект';
  }
  return (
    <>
      <Muted>{`«${line.name}» (${line.unit}): ${outcome()}`}</Muted>
      <MaterialButtons
        materials={likely}
        withStock
        chosen={chosen}
        busy={busy}
        onChoose={onChoose}
      />
      {ofUnit.length > 0 && (isSearching || likely.length === 0) && (
        <MaterialPicker materials={ofUnit} value={chosen} onChange={onChoose} />
      )}
      {!isSearching && likely.length > 0 && ofUnit.length > likely.length && (
        <Button {...secondary} title="Другой материал" onPress={() => setSearching(true)} />
      )}
      {chosen && <Button {...secondary} title="Отменить выбор" onPress={onTakeBack} />}
    </>
  );
}
