/*
 * Shows a report in the feed with its status, the comments left on it and a button to send its
 * link again. A tap on a comment opens a choice between hiding it and complaining about it. Both
 * ways hide the comment in the app database through the same callback, and a complaint then goes
 * on to the feedback form with its text filled in. The notes and the button depend on the link
 * being active.
 */
import {router} from 'expo-router';
import {StyleSheet} from 'react-native';
import {appDb, seedDeps} from '#/db/app-db';
import type {LinkComment} from '#/ledger/bills/link-comments';
import {commentLine, complaintText, hideComment} from '#/ledger/bills/link-comments';
import type {ReportEvent} from '#/ledger/feeds/events';
import {appAlert} from '#/ui/dialogs/app-alert';
import {sendText} from '#/ui/dialogs/send-text';
import {attempt} from '#/ui/errors/show-error';
import {Button} from '#/ui/kit/Button';
import {fading, Pressable} from '#/ui/kit/Pressable';
import {Row} from '#/ui/kit/Row';
import {IconText, Muted} from '#/ui/kit/Text';
import {TAP_MIN} from '#/ui/theme';
import {eventLine} from './event-texts';
import {reportStatusText} from './report-status';

/** From so many on the oldest may be missing: a report carries only what fits into it. */
const LONG_TALK = 5;

export function ReportEventView({event}: {event: ReportEvent}) {
  // The link is offered for sending only while it is active and the report hasn't been edited; the
  // address alone isn't enough.
  const {id, comments, link_url, link_status, edited} = event;
  return (
    <>
      <Row {...eventLine(event)} />
      <ReportStatusLine event={event} />
      {comments.map(comment => (
        <CommentLine
          key={`${comment.created_at}|${comment.author}`}
          comment={comment}
          onHide={() => attempt(() => hideComment(appDb, id, comment, seedDeps))}
        />
      ))}
      {comments.length > 0 && (
        <Muted>Нажмите на комментарий, чтобы скрыть его или пожаловаться.</Muted>
      )}
      {comments.length >= LONG_TALK && link_status === 'active' && (
        <Muted>Здесь последние комментарии, а все - на странице отчёта по ссылке.</Muted>
      )}
      {link_url && link_status === 'active' && !edited && (
        <Button title="Переслать ссылку" kind="secondary" onPress={() => sendText(link_url)} />
      )}
    </>
  );
}

/**
 * The words are the same either way, and only the look depends on whether the report is settled.
 */
function ReportStatusLine({event}: {event: ReportEvent}) {
  const text = reportStatusText(event);
  const {status, accepted_at, edited} = event;
  // A paid report counts as settled whatever else is set. An accepted one also needs its
  // acceptance date and no edits since: accepted, dated and then edited gives the muted line
  // without the check.
  const isSettled = status === 'paid' || (status === 'accepted' && accepted_at && !edited);
  if (!isSettled) return <Muted>{text}</Muted>;
  return (
    <IconText icon="check" tone="ok" bold>
      {text}
    </IconText>
  );
}

/**
 * `onHide` comes from the parent, which knows the report's id; this line knows only its comment.
 */
function CommentLine({comment, onHide}: {comment: LinkComment; onHide: () => unknown}) {
  // Hides first and then leaves for the form. The result of hiding isn't looked at, so the form
  // opens even when `attempt` reports a failure.
  const complain = () => {
    onHide();
    router.push({
      pathname: '/feedback',
      params: {screen: 'report_comment', text: complaintText(comment)},
    });
  };
  // The tap itself changes nothing: it repeats the comment in a dialog, and cancelling leaves it
  // in place.
  const choose = () =>
    appAlert('Комментарий', commentLine(comment), [
      {text: 'Отмена', style: 'cancel'},
      {text: 'Скрыть', onPress: onHide},
      {text: 'Пожаловаться', style: 'destructive', onPress: complain},
    ]);
  return (
    <Pressable
      role="button"
      accessibilityHint="Скрыть комментарий или пожаловаться"
      onPress={choose}
      style={fading(styles.comment)}
    >
      <IconText icon="message-square" tone="muted">
        {`${comment.author}: ${comment.text}`}
      </IconText>
    </Pressable>
  );
}

/**
 * The minimum height keeps a comment of one short line big enough to hit with a finger.
 */
const styles = StyleSheet.create({
  comment: {minHeight: TAP_MIN, justifyContent: 'center'},
});
