import {seedDeps} from '#/db/app-db';
import type {MaterialCard} from '#/ledger/stock/materials';
import {nameableMaterials} from '#/ledger/stock/cards-by-name';
import {createMaterial} from '#/ledger/stock/materials';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useSave} from '#/ui/hooks/useSave';
import {Screen} from '#/ui/kit/Screen';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {useNewForm} from '#/widgets/forms/useNewForm';
import {fieldsOf} from '#/widgets/materials/material-fields';
import {MaterialForm} from '#/widgets/materials/MaterialForm';

export function NewMaterialScreen() {
  const db = useWorkspaceDb();
  const [existing] = useDbQuery(() => nameableMaterials(db), [db]);
  const form = useNewForm(() => fieldsOf());
  const save = useSave((card: MaterialCard) => void createMaterial(db, card, seedDeps));
  return (
    <Screen>
      <MaterialForm form={form} submitTitle="Добавить" onSubmit={save} existing={existing} />
    </Screen>
  );
}
