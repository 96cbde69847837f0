/*
 * Builds the home screen from cards that call for attention, the figures, the main actions and the
 * list of objects in work. The figures from useHomeFigures feed the object rows, the margin card,
 * the insight cards and the choice of the guide step, so none of these appear before the figures
 * do. The cards about a stale backup, a stopped sync and an account that is behind are for the
 * case where space is null, and so is the guide.
 */
import {router} from 'expo-router';
import {BehindAccountCard, useBehindAccount} from '#/backup/screens/BehindAccountCard';
import {StaleBackupCard} from '#/backup/screens/StaleBackupCard';
import {appDb} from '#/db/app-db';
import {formatRub} from '#/domain';
import {PendingImportCard} from '#/entry/price/PendingImportCard';
import {OthersBooksCard} from '#/team/hosts/OthersBooksCard';
import {TeamNotice} from '#/team/hosts/TeamNotice';
import {useLinkStatuses} from '#/reports/sending/useLinkStatuses';
import {useTeamLive} from '#/team/hosts/useTeamLive';
import {TEAM_LIVE_SLOW_MS} from '#/team/passes/live-schedule';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Card, cardSlices} from '#/ui/kit/Card';
import {ListItem} from '#/ui/kit/ListItem';
import {LongScreen} from '#/ui/kit/LongScreen';
import {Muted, Title} from '#/ui/kit/Text';
import {debtView} from '#/ui/numbers/money-text';
import {useWorkspace} from '#/ui/workspace/context';
import {UpdateBanner} from '#/update/UpdateBanner';
import type {MemberMarks} from '#/widgets/crews/member-marks';
import {MemberBrigadeChip, useMemberMarks} from '#/widgets/crews/member-marks';
import {ObjectAvatar} from '#/widgets/crews/ObjectAvatar';
import {useTeamAvailable} from '#/widgets/crews/useTeamAvailable';
import {nextGuideStep} from './first-steps';
import {GuideCard} from './GuideCard';
import {HeroActions} from './HeroActions';
import type {HomeFigures} from './home-figures';
import {InsightCards} from './InsightCards';
import {MarginCard} from './MarginCard';
import {MemberHint} from './MemberHint';
import {FirstPullCard, SettledClashCard, StoppedSyncCard, useFirstPull} from './SyncCards';
import {useHomeFigures} from './useHomeFigures';
import {ZeroCostCard} from './ZeroCostCard';

export function HomeScreen() {
  const {space} = useWorkspace();
  const firstPull = useFirstPull();
  // With a space set, a first pull under way does not count as loading, and its card stays hidden.
  const isLoading = space === null && firstPull !== null;
  const {figures, zeroCost, materialToBill} = useHomeFigures(isLoading);
  const refreshTeam = useTeamLive({every: TEAM_LIVE_SLOW_MS});
  const refreshLinks = useLinkStatuses();
  const teamAvailable = useTeamAvailable();
  const marks = useMemberMarks();
  const balances = figures?.balances;
  // No step is chosen until the balances are there. Both values the query reads are in its
  // dependencies; without them the step could stay as chosen from an earlier space or older
  // balances.
  const [step] = useDbQuery(
    () => (space === null && balances ? nextGuideStep(appDb, balances) : null),
    [space, balances],
  );
  // The hook stands before the test of space so that it is called on every render; the other way
  // round, && would skip it and change the order of hooks. While this is true the guide and
  // insight cards give way, and the dictation button is not filled.
  const isBehind = useBehindAccount() && space === null;
  return (
    <LongScreen
      bottom="tabs"
      onRefresh={() => Promise.all([refreshTeam(), refreshLinks()])}
      rows={figures ? objectRows(figures, teamAvailable, marks) : []}
    >
      <UpdateBanner />
      <TeamNotice />
      <OthersBooksCard />
      <MemberHint />
      {isLoading && <FirstPullCard {...firstPull} />}
      {space === null && <StoppedSyncCard />}
      {space === null && <SettledClashCard />}
      {isBehind && <BehindAccountCard />}
      {step && !firstPull && !isBehind && <GuideCard step={step} />}
      {!isBehind && balances && <InsightCards debts={balances} />}
      {space === null && <StaleBackupCard />}
      <PendingImportCard />
      {zeroCost.length > 0 && <ZeroCostCard groups={zeroCost} />}
      {figures && <MarginCard figures={figures} materialToBill={materialToBill} />}
      <HeroActions isNext={!step && !isBehind} />
    </LongScreen>
  );
}

function objectRows({objects, balances}: HomeFigures, teamAvailable: boolean, marks: MemberMarks) {
  // The key is needed because the title also serves as an element of the array given to
  // cardSlices.
  const title = <Title key="title">Объекты в работе</Title>;
  // The empty text depends on the balances: with none there are no objects at all, while three
  // balances and an empty list mean that objects exist but none is in work.
  if (objects.length === 0) {
    return [
      <Card key="none">
        {title}
        <Muted>
          {balances.size === 0
            ? 'Пока нет объектов - создайте первый на вкладке «Объекты».'
            : 'Объектов в работе нет - новый создайте на вкладке «Объекты».'}
        </Muted>
      </Card>,
    ];
  }
  return cardSlices([
    title,
    ...objects.map(({id, name, margin, debt}) => {
      // An object without a mark gives undefined here, and then its row has no brigade chip.
      const mark = marks.get(id);
      return (
        <ListItem
          key={id}
          leading={
            <ObjectAvatar name={name} objectId={id} size={40} team={teamAvailable} mark={mark} />
          }
          title={name}
          extra={mark && <MemberBrigadeChip mark={mark} />}
          subtitle={`Маржа ${formatRub(margin)} · долг ${debtView(debt, formatRub).text}`}
          onPress={() => router.push({pathname: '/object/[id]', params: {id}})}
        />
      );
    }),
  ]);
}
