/*
 * Shows who pays for a crew's material and lets the owner change it, for the whole crew or for one
 * object. The view from the server is the only state: a choice is sent at once, and the answer
 * replaces the view, from which both cards are drawn again. There is no draft and no save button,
 * so the cards must not send a choice that changes nothing.
 */
import {StyleSheet, View} from 'react-native';
import {useOwnerTeam} from '#/crews/useOwnerTeam';
import {formatDate, localDay} from '#/domain';
import type {MaterialTerms} from '#/ledger/crews/terms';
import type {MaterialTermsView} from '#/server/formats/team/crews';
import {useScreenRefresh} from '#/ui/hooks/useScreenRefresh';
import {Card} from '#/ui/kit/Card';
import {Choice} from '#/ui/kit/Choice';
import {Screen} from '#/ui/kit/Screen';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {spacing} from '#/ui/theme';
import {useWorkspace} from '#/ui/workspace/context';
import {TERMS_HINT, TERMS_LABEL} from '#/widgets/crews/terms-texts';
import {objectTermsChoice, termsOptions} from './terms-choices';
import {crewLabel, useCrewSetting} from './useCrewSetting';

type TermsProps = {
  view: MaterialTermsView;
  onChoose: (mode: MaterialTerms | 'inherit', object?: string) => void;
};

/** Who bears the cost of the material that a crew buys. Every choice is saved at once. */
export function TermsScreen({id}: {id: string}) {
  const {account} = useWorkspace();
  // Another account or crew starts from an empty view, so the terms of the previous one are never
  // shown under the new name.
  return <Terms key={[account, id].join()} id={id} />;
}

function Terms({id}: {id: string}) {
  const team = useOwnerTeam();
  const {
    value: view,
    setValue,
    isLoading,
    reload,
  } = useCrewSetting(team, (api, space) => api.materialTerms(space, id));
  // Without an account there is nobody to ask for, so pulling to refresh gets no handler.
  const refresh = useScreenRefresh(team.w.account === null ? undefined : reload);
  // Leaving out the object changes the terms of the whole crew; with one, only that object's
  // exception is set, or removed by 'inherit'.
  const choose: TermsProps['onChoose'] = (mode, object) =>
    void team.ask((api, space) => api.saveMaterialTerms(space, id, mode, object), setValue);
  // Exceptions need the terms to be enabled and at least one object; otherwise the card is left
  // out altogether.
  return (
    <Screen onRefresh={refresh}>
      {view ? (
        <CrewTerms crew={crewLabel(team, id)} view={view} onChoose={choose} />
      ) : (
        <Card>
          <Muted>
            {isLoading
              ? 'Загружаем условия...'
              : 'Нет связи с сервером или сервер ещё не знает условий по материалам.'}
          </Muted>
        </Card>
      )}
      {view?.enabled && view.objects.length > 0 && (
        <Exceptions view={view} objectName={team.objectName} onChoose={choose} />
      )}
    </Screen>
  );
}

/**
 * With the terms not enabled, view.mode is ignored: both the label and the hint are those of
 * compensation, and there is nothing to choose. When they are enabled, pressing the mode already
 * in force sends no request.
 */
function CrewTerms({crew, view, onChoose}: TermsProps & {crew: string}) {
  return (
    <Card>
      <Title>Условия по материалам</Title>
      <Muted>{`Бригада «${crew}». Действуют на всех её объектах, кроме объектов со своим условием. Меняются с этого момента: принятые записи не пересчитываются - изменить условие принятой записи можно через «Отменить приёмку».`}</Muted>
      <Muted>
        Считается день приёмки, а не закупки: что бригада купила на прежних условиях, примите до их
        смены. Чек опоздал - верните прежнее условие, примите его и смените условие снова.
      </Muted>
      {view.enabled ? (
        <Choice
          label="Вся бригада"
          options={termsOptions(view.modes, view.mode)}
          value={view.mode}
          onChange={mode => mode !== view.mode && onChoose(mode)}
        />
      ) : (
        <>
          <Body>Условия по материалам не включены: все закупки бригады компенсируются.</Body>
          <Body bold>{TERMS_LABEL.compensate}</Body>
        </>
      )}
      <Muted>{TERMS_HINT[view.enabled ? view.mode : 'compensate']}</Muted>
      {view.updated_at && <Muted>{`Изменено ${formatDate(localDay(view.updated_at))}`}</Muted>}
    </Card>
  );
}

function Exceptions({
  view,
  objectName,
  onChoose,
}: TermsProps & {objectName: (id: string) => string}) {
  return (
    <Card>
      <Title>Исключения по объектам</Title>
      <Muted>«Как у бригады» - без своего условия.</Muted>
      {view.objects.map(object => {
        // The value is what the choice shows for this object and is also what a press is compared
        // with. The hint below appears only for an object with its own exception, since the others
        // follow the crew's hint on the card above.
        const {options, value} = objectTermsChoice(view.modes, object);
        return (
          <View key={object.object_id} style={styles.object}>
            <Body bold>{objectName(object.object_id)}</Body>
            <Choice
              options={options}
              value={value}
              onChange={mode => mode !== value && onChoose(mode, object.object_id)}
            />
            {object.exception && <Muted>{TERMS_HINT[object.mode]}</Muted>}
          </View>
        );
      })}
    </Card>
  );
}

const styles = StyleSheet.create({
  object: {gap: spacing.sm, marginTop: spacing.sm},
});
