/*
 * Loads a crew's rates, lets the owner edit them as drafts and saves only those that differ.
 * RatesScreen remounts the rest for another account, crew or object; CrewRates waits for the rates
 * and then opens RatesForm. The form keeps edits apart from the rates, and the server's answer
 * goes back up through onSaved to become the new base for comparison. Input that outlived the app
 * is passed down as typed and taken up only if it still fits the loaded works.
 */
import {useState} from 'react';
import {StyleSheet, View} from 'react-native';
import type {OwnerTeamView} from '#/crews/useOwnerTeam';
import {useOwnerTeam} from '#/crews/useOwnerTeam';
import {fetchInbox, ownerSession} from '#/crews/requests/owner-session';
import type {Rate} from '#/server/formats/team/crews';
import {attempt} from '#/ui/errors/show-error';
import {Button} from '#/ui/kit/Button';
import {ButtonRow} from '#/ui/kit/ButtonRow';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {LongScreen} from '#/ui/kit/LongScreen';
import {PinnedFooter} from '#/ui/kit/PinnedFooter';
import {Screen} from '#/ui/kit/Screen';
import {SpacedRow} from '#/ui/kit/SpacedRow';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {leave} from '#/ui/navigation/leave';
import {spacing} from '#/ui/theme';
import {useWorkspace} from '#/ui/workspace/context';
import {useEarlierInput, useUnfinishedForm} from '#/widgets/forms/useUnfinishedForm';
import type {RateDraft} from './rate-drafts';
import {
  allInherit,
  allShare,
  changedCount,
  changedRates,
  isObjectMode,
  parseShare,
  toDraft,
} from './rate-drafts';
import {RateCard} from './RateCard';
import {crewLabel, useCrewSetting} from './useCrewSetting';

type RatesScreenProps = {id: string; object?: string};

/** What a crew is paid for each work: on all its objects, or on the one named. */
export function RatesScreen({id, object}: RatesScreenProps) {
  const {account} = useWorkspace();
  // The key drops all state below when one of the three changes, so drafts typed for one crew
  // can't be saved to another.
  return <CrewRates key={[account, id, object].join()} id={id} object={object} />;
}

function CrewRates({id, object}: RatesScreenProps) {
  const team = useOwnerTeam();
  const {value, setValue, isLoading} = useCrewSetting(team, (api, space) =>
    api.rates(space, id, object || null),
  );
  const typed = useEarlierInput<RateDraft[]>();
  // Without a network the form doesn't open.
  useUnfinishedForm(value ? null : typed, null);
  // The form mounts only once there are rates, because its first state is computed from them and
  // from typed just once.
  if (value) {
    return <RatesForm {...{rates: value, team, id, object, typed}} onSaved={setValue} />;
  }
  return (
    <Screen>
      <Card>
        <Muted>{isLoading ? 'Загружаем расценки...' : 'Нет связи с сервером.'}</Muted>
      </Card>
    </Screen>
  );
}

type RatesFormProps = RatesScreenProps & {
  rates: Rate[];
  team: OwnerTeamView;
  /** Before the phone ended the app. */
  typed: RateDraft[] | null;
  onSaved: (rates: Rate[]) => void;
};

function RatesForm({team, id, object, rates, typed, onSaved}: RatesFormProps) {
  // Decided from the loaded rates as well as the object: a server without rates by object leaves
  // the form in crew mode even when an object is named.
  const objectMode = isObjectMode(rates, object);
  const [edited, setEdited] = useState(() => (hasSameWorks(typed, rates) ? typed : null));
  const [message, setMessage] = useState<string | null>(null);
  // While edited is null the drafts follow the rates, so a saved answer shows at once. The first
  // edit puts a full copy of all drafts in their place.
  const drafts = edited ?? rates.map(rate => toDraft(rate, objectMode));
  // Null means that some number can't be read, which is not the same as 0 for no changes.
  const changed = changedCount(rates, drafts, objectMode);
  const crew = crewLabel(team, id);
  // The check is against 0 on purpose: null also counts as unsaved, so a half-typed number is kept
  // too. Edits that were undone by hand give 0 and leave nothing to restore.
  const unsaved = edited && changed !== 0 ? edited : null;
  // The callback is passed only when this form began with earlier input and something is still
  // unsaved; it throws the edits away and returns to the loaded rates.
  useUnfinishedForm(unsaved, typed && unsaved && (() => setEdited(null)));

  const edit = (next: RateDraft[]) => {
    setEdited(next);
    setMessage(null);
  };
  const save = () =>
    attempt(() => {
      const changes = changedRates(rates, drafts, objectMode);
      if (changes.length === 0) return setMessage('Изменений нет');
      // The object goes along only in object mode; otherwise null makes it a change for the whole
      // crew. The answer compares against edited as it was at the press: every edit makes a new
      // array, so a different one means that he typed while waiting.
      void team.ask(
        (api, space) => api.saveRates(space, id, changes, objectMode ? object : null),
        saved => {
          onSaved(saved.rates);
          // What waits for a decision shows what the crew earns by it.
          const session = ownerSession(team.w);
          // Not awaited, so the message about saving doesn't depend on the inbox.
          if (session) void fetchInbox(session);
          // What was typed while the answer was on its way stays, as a change still to be saved.
          setEdited(now => (now !== edited && hasSameWorks(now, saved.rates) ? now : null));
          setMessage(`Сохранено: ${saved.changed}`);
        },
      );
    });

  // Drafts and rates are matched by position, so whatever replaces the drafts must keep their
  // number and order.
  const rows = rates.map((rate, index) => (
    <SpacedRow key={rate.work_type_id}>
      <RateCard
        rate={rate}
        draft={drafts[index]!}
        objectMode={objectMode}
        objectName={team.objectName}
        onChange={draft => edit(drafts.map((old, place) => (place === index ? draft : old)))}
      />
    </SpacedRow>
  ));
  // Both 0 and null fall back to the plain title.
  const saveTitle = changed ? `Сохранить (изменено: ${changed})` : 'Сохранить расценки';
  return (
    <>
      <LongScreen
        rows={rows}
        foot={<Button title="Назад" kind="secondary" onPress={() => leave('/brigade')} />}
      >
        <Card>
          {object && objectMode ? (
            <>
              <Title>{`Расценки на объекте «${team.objectName(object)}»`}</Title>
              <Muted>{`Бригада «${crew}». Строка «Как у бригады» берёт расценку бригады по умолчанию; своя расценка действует только на этом объекте.`}</Muted>
            </>
          ) : (
            <>
              <Title>Расценки бригады</Title>
              <Muted>{`Бригада «${crew}». Действуют на всех объектах, где на объекте нет своей расценки.`}</Muted>
            </>
          )}
          {Boolean(object) && !objectMode && (
            <Body>
              Сервер не поддерживает расценки по объекту - действуют общие расценки бригады.
            </Body>
          )}
          <Muted>
            Бригада видит только свою цену. Изменения - с этого момента: принятые записи не
            пересчитываются, а для работы, сделанной раньше, при приёмке выберете прежнюю цену или
            новую.
          </Muted>
          <ForAllRates
            busy={team.busy}
            onShare={percent => attempt(() => edit(allShare(drafts, percent)))}
            onInherit={objectMode ? () => edit(allInherit(drafts)) : undefined}
          />
        </Card>
        {rates.length === 0 && (
          <Card>
            <Muted>
              Видов работ в общем учёте пока нет: они появятся после синхронизации объектов.
            </Muted>
          </Card>
        )}
      </LongScreen>
      <PinnedFooter>
        <View style={styles.saving}>
          <Button
            title={team.busy ? 'Сохраняем...' : saveTitle}
            disabled={team.busy}
            onPress={save}
          />
          {changed === null && <Body danger>Проверьте числа в строках.</Body>}
          {message && <Body>{message}</Body>}
        </View>
      </PinnedFooter>
    </>
  );
}

function hasSameWorks(drafts: readonly RateDraft[] | null, rates: readonly Rate[]): boolean {
  // Order matters as well as content: drafts for works A, B don't fit rates listed as B, A,
  // because each would land on the other's card. Null drafts fail at the length.
  return (
    drafts?.length === rates.length &&
    drafts.every((draft, index) => draft.work_type_id === rates[index]?.work_type_id)
  );
}

type ForAllRatesProps = {
  busy: boolean;
  onShare: (percent: number | string) => void;
  onInherit?: () => void;
};

/**
 * Fills the drafts of all works at once; nothing reaches the server until the form is saved. The
 * quick buttons pass a number, the own share goes up as typed text.
 */
function ForAllRates({busy, onShare, onInherit}: ForAllRatesProps) {
  const [own, setOwn] = useState('');
  // Spread first on each button, so the button for his own share can override disabled and also
  // wait for text.
  const quick = {kind: 'secondary', disabled: busy} as const;
  return (
    <>
      <ButtonRow>
        <Button {...quick} title="Всем 50 %" onPress={() => onShare(50)} />
        <Button {...quick} title="Всем 60 %" onPress={() => onShare(60)} />
      </ButtonRow>
      <Field
        label="Свой %"
        placeholder="например, 55"
        parse={parseShare}
        value={own}
        onChangeText={setOwn}
      />
      <Button
        {...quick}
        title="Всем свой %"
        disabled={busy || !own.trim()}
        onPress={() => onShare(own)}
      />
      {onInherit && <Button {...quick} title="Всем как у бригады" onPress={onInherit} />}
    </>
  );
}

const styles = StyleSheet.create({
  saving: {gap: spacing.xs},
});
