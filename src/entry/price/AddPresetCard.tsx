/*
 * Lets the user pick a cached trade preset and adds its works, materials and norms to the
 * workspace's price list. A single query gives both the cached presets and the keys already added,
 * and the difference between them decides what the picker offers. The button passes the chosen key
 * to the write, after which the choice is cleared and a dialog reports the returned counts.
 */
import {useState} from 'react';
import {listCachedPresets} from '#/content/pack-store';
import {seedDeps} from '#/db/app-db';
import {addedPresetKeys, addPresetWorks} from '#/ledger/trades/add-preset';
import type {AddedCounts} from '#/ledger/trades/apply-preset';
import {appAlert} from '#/ui/dialogs/app-alert';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Choice} from '#/ui/kit/Choice';
import {Muted, Title} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';

/** Brings the works of another trade into the default price list. */
export function AddPresetCard() {
  const db = useWorkspaceDb();
  const [{presets, added}] = useDbQuery(
    () => ({presets: listCachedPresets(db), added: addedPresetKeys(db)}),
    [db],
  );
  const [chosen, setChosen] = useState<string | null>(null);
  const missing = presets.filter(({key}) => !added.has(key));
  // With presets a and b and only a added, b alone is offered. Once both are added, the picker
  // shows a and b again, so that a preset can be repeated.
  const offered = missing.length > 0 ? missing : presets;

  const add = (key: string) =>
    attempt(() => {
      const counts = addPresetWorks(db, key, seedDeps);
      // If the write throws, this line and the next are skipped: the choice stays for another try
      // and no success is announced.
      setChosen(null);
      appAlert('Готово', addedText(counts));
    });
  return (
    <Card>
      <Title>Добавить работы из направления</Title>
      <Muted>
        Работы, материалы и нормы расхода направления добавятся к вашим; то, что уже есть, не
        задвоится, свои цены останутся.
      </Muted>
      {missing.length === 0 && presets.length > 0 && (
        <Muted>Все направления уже добавлены: повторное добавление ничего не задвоит.</Muted>
      )}
      <Choice
        options={offered.map(({key, title}) => ({value: key, label: title}))}
        value={chosen}
        onChange={setChosen}
      />
      <Button
        title="Добавить"
        kind="secondary"
        disabled={chosen === null}
        onPress={() => chosen !== null && add(chosen)}
      />
    </Card>
  );
}

function addedText({works, materials, norms}: AddedCounts): string {
  // Only a sum of zero means that nothing was new. With 0 works, 2 materials and 0 norms the full
  // sentence is shown, zeros included.
  if (works + materials + norms === 0) return 'Всё из этого направления у вас уже есть.';
  return `Добавлено: работ ${works}, материалов ${materials}, норм ${norms}. Ваши цены не тронуты. В объекты - кнопкой «Подтянуть» в прайсе объекта.`;
}
