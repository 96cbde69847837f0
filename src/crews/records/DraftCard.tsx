/*
 * Draws a member's drafts as cards whose text and set of actions come from draft-card, while this
 * code supplies what the buttons do. Local steps such as a retry or a deletion go through attempt,
 * and their follow-up runs only if they succeed. Taking a record back needs the server, so it runs
 * under the busy state that disables the card's buttons. Deletions and the return ask for
 * confirmation first.
 */
import {StyleSheet} from 'react-native';
import {seedDeps} from '#/db/app-db';
import {sharedSessionClient} from '#/server/clients';
import {requestMemberSync} from '#/team/hosts/team-sync';
import type {Draft} from '#/team/member/drafts/draft-format';
import {deleteDraft, deleteDraftLocally, retryDraft} from '#/team/member/drafts/free-drafts';
import {returnToDraft} from '#/team/member/pass/cancels';
import {askBeforeLoss} from '#/ui/dialogs/ask-before-loss';
import {attempt} from '#/ui/errors/show-error';
import {useBusy} from '#/ui/hooks/useBusy';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Body, Muted} from '#/ui/kit/Text';
import {spacing} from '#/ui/theme';
import {useWorkspaceActions, useWorkspaceDb} from '#/ui/workspace/context';
import {memberDraftRoute} from '#/widgets/crews/member-draft-route';
import {deleteUnusedPhoto} from '#/widgets/photos/unused-photo';
import type {DraftAction} from './draft-card';
import {draftActions, draftTexts} from './draft-card';

/** The member's records for an owner, as rows of a `LongScreen`; of the unheard ones he hears no more. */
export function draftCards(drafts: readonly Draft[], unheard: ReadonlySet<string> = new Set()) {
  // Unheard records are looked up by request_id, while the card is keyed by the draft's own id.
  return drafts.map(draft => (
    <DraftCard key={draft.id} draft={draft} isUnheard={unheard.has(draft.request_id)} />
  ));
}

type DraftCardProps = {draft: Draft; isUnheard: boolean};

/**
 * The card has no rules of its own on what may be done: draftActions names the actions, and
 * buttons supplies the title and handler for each.
 */
function DraftCard({draft, isUnheard}: DraftCardProps) {
  const {head, lines, faults} = draftTexts(draft, isUnheard);
  const {busy, buttons} = useDraftButtons(draft);
  return (
    <Card style={styles.card}>
      <Body bold>{head}</Body>
      {lines.map((line, index) => (
        <Muted key={index}>{line}</Muted>
      ))}
      {faults.map(fault => (
        <Body key={fault} danger>
          {fault}
        </Body>
      ))}
      {draftActions(draft).map(action => (
        <Button key={action} kind="secondary" disabled={busy} {...buttons[action]} />
      ))}
    </Card>
  );
}

function useDraftButtons(draft: Draft) {
  const db = useWorkspaceDb();
  const {router, appAlert} = useWorkspaceActions();
  // One flag for the whole card, so during a return the member can't also delete or retry the same
  // draft.
  const [busy, run] = useBusy();
  const {id, space, object_id, kind, body} = draft;

  // The id makes the route open this draft, not an empty form for the object.
  const edit = () => router.push(memberDraftRoute({space, objectId: object_id}, kind, {id}));
  const takeBack = async () => {
    // Awaited before the form opens: if the return fails, edit() isn't reached and the member
    // doesn't start correcting a record that is still with the owner.
    await returnToDraft(db, sharedSessionClient().team, id, seedDeps);
    edit();
  };
  // The dialog itself changes nothing; run starts the work when the member confirms.
  const askToReturn = () =>
    appAlert(
      'Вернуть в черновики?',
      'Запись отзовём у владельца (нужна связь), потом её можно поправить и отправить снова.',
      [
        {text: 'Отмена', style: 'cancel'},
        {text: 'Вернуть', onPress: () => run(takeBack)},
      ],
    );
  const retry = () => {
    // A sync is asked for only after the retry has gone through, as otherwise there is nothing new
    // to send.
    if (attempt(() => retryDraft(db, id))) requestMemberSync();
  };
  // Builds a press handler, so nothing is asked or removed while the buttons are being made. Both
  // kinds of deletion share it and differ in their words and in the function that removes the
  // draft.
  const askToDelete = (title: string, loss: string, remove: typeof deleteDraft) => () =>
    askBeforeLoss(title, loss, 'Удалить', () => {
      if (attempt(() => remove(db, id))) {
        // The files go after the draft. If the removal fails they stay, since the draft that is
        // left still lists them.
        body.files.forEach(({uri}) => deleteUnusedPhoto(db, uri));
      }
    });

  // Typed as a full record, so a new DraftAction without a button doesn't compile. Buttons for
  // actions that don't apply are built too but not drawn.
  const buttons: Record<DraftAction, {title: string; onPress: () => void}> = {
    edit: {title: 'Изменить', onPress: edit},
    return: {title: 'Вернуть в черновики', onPress: askToReturn},
    retry: {title: 'Отправить ещё раз', onPress: retry},
    deleteLocally: {
      title: 'Удалить локально',
      onPress: askToDelete(
        'Удалить запись с телефона?',
        'Запись не отправлена и отправиться не может. Она удалится только с этого телефона.',
        deleteDraftLocally,
      ),
    },
    delete: {
      title: 'Удалить',
      onPress: askToDelete('Удалить запись?', 'Черновик удалится с телефона.', deleteDraft),
    },
  };
  return {busy, buttons};
}

const styles = StyleSheet.create({
  card: {marginBottom: spacing.md},
});
