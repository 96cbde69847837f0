import {seedDeps} from '#/db/app-db';
import type {Material, MaterialCard} from '#/ledger/stock/materials';
import {nameableMaterials} from '#/ledger/stock/cards-by-name';
import {createMaterial} from '#/ledger/stock/materials';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useSave} from '#/ui/hooks/useSave';
import {Screen} from '#/ui/kit/Screen';
import {leave} from '#/ui/navigation/leave';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {useNewForm} from '#/widgets/forms/useNewForm';
import {fieldsOf} from '#/widgets/materials/material-fields';
import {MaterialForm} from '#/widgets/materials/MaterialForm';
import {rememberCreatedMaterial} from '#/widgets/materials/created-material';

/** With `back`, the form that sent the user here takes the new material. */
export function NewMaterialScreen({back, name = ''}: {back?: string; name?: string}) {
  const db = useWorkspaceDb();
  const [existing] = useDbQuery(() => nameableMaterials(db), [db]);
  const form = useNewForm(() => ({...fieldsOf(), name}));
  const giveBack = (id: string) => {
    if (back) rememberCreatedMaterial(id);
    leave('/');
  };
  const save = useSave((card: MaterialCard) => createMaterial(db, card, seedDeps), giveBack);
  const take = useSave(({id}: Material) => id, giveBack);
  return (
    <Screen>
      <MaterialForm
        form={form}
        submitTitle="Добавить"
        onSubmit={save}
        existing={existing}
        onExisting={back ? take : undefined}
      />
    </Screen>
  );
}
