/*
 * Tells a crew member whose object this is and on what terms. The link row read for objectId
 * supplies the crew's name, the owner, the colour and the material terms; without a link nothing
 * is drawn. An inactive link still draws the strip, but with the closed status and explanation in
 * place of the terms. The help button opens the longer text in a dialog.
 */
import {StyleSheet, Text, View} from 'react-native';
import {brigadeColor} from '#/domain';
import {brigadeLink, isActiveLink} from '#/ledger/crews/links';
import {pendingHandovers} from '#/ledger/crews/member-handovers';
import {ownerDisplayName} from '#/ledger/crews/owner-name';
import {materialTerms} from '#/ledger/crews/terms';
import {appAlert} from '#/ui/dialogs/app-alert';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {IconButton} from '#/ui/kit/IconButton';
import {spacing, type, usePalette} from '#/ui/theme';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {TERMS_MEMBER} from './terms-texts';

const CLOSED_TEXT =
  'Заказчик закрыл доступ или бригады временно выключены: объект в архиве, история и отчёты сохранены.';
const OPEN_TEXT =
  'Здесь заказчик - владелец бригады. Цены на объекте ставит он. Записи сразу видны ему в ленте, он принимает их или поправляет; отчёт - «Отправить заказчику» в «Отчётах». Долг заказчика появляется, когда он принимает отчёт.';

/** On a crew member's phone, the terms of an object that belongs to a crew's owner. */
export function MemberBrigadeStrip({objectId}: {objectId: string}) {
  const palette = usePalette();
  const db = useWorkspaceDb();
  // The query runs again when the database or the object changes, so a strip reused for another
  // object doesn't keep the old link.
  const [link] = useDbQuery(() => brigadeLink(db, objectId), [db, objectId]);
  if (!link) return null;

  const closed = !isActiveLink(link);
  const owner = ownerDisplayName(link.space_name);
  // A name of spaces only trims to an empty string, so the title falls back to the general one,
  // just as for a missing name.
  const brigade = link.brigade?.trim();
  const title = brigade ? `Бригада «${brigade}»` : 'Объект бригады';
  // The same wording goes into the status line and the dialog, so the two can't disagree.
  const terms = TERMS_MEMBER[materialTerms(link.material_terms)];
  const status = closed ? 'доступ закрыт · объект в архиве' : `цены заказчика · ${terms}`;
  const explain = () => {
    // Read at the press and not while drawing, so the advice reflects the handovers as they are
    // then: with one pending the member is told to confirm receipt, with none to buy the material.
    const isOnItsWay = pendingHandovers(db, objectId).length > 0;
    const advice = isOnItsWay
      ? 'заказчик передал материал, отметьте «Получил»'
      : 'купите материал на объект';
    appAlert(
      'Объект бригады',
      closed
        ? CLOSED_TEXT
        : `${OPEN_TEXT}\n\nМатериал: ${terms}. Со своего склада на этот объект не списывается - ${advice}.`,
    );
  };
  // The texts form one accessible element read out as a single label. The button stays outside it,
  // so that screen readers can still reach and press it.
  return (
    <View style={styles.strip}>
      <View
        accessible
        role="img"
        aria-label={`${title}${owner ? ` · ${owner}` : ''}. ${status}`}
        style={styles.texts}
      >
        <View style={styles.title}>
          <View
            style={[
              styles.marker,
              {
                height: type.bodyStrong.lineHeight * 0.38,
                backgroundColor: `${brigadeColor(link.color, link.member_id ?? link.space)}40`,
              },
            ]}
          />
          <Text style={[type.bodyStrong, {color: palette.ink}]}>{title}</Text>
        </View>
        {owner && <Text style={[type.body, styles.title, {color: palette.ink}]}>· {owner}</Text>}
        <Text style={[type.small, {color: palette.inkMuted}]}>{status}</Text>
      </View>
      <IconButton quiet icon="circle-help" label="Что это значит" onPress={explain} />
    </View>
  );
}

/**
 * The marker is taken out of the layout and drawn before the title's text, so it lies behind the
 * words and spans their width.
 */
const styles = StyleSheet.create({
  strip: {flexDirection: 'row', alignItems: 'center'},
  texts: {
    flex: 1,
    flexDirection: 'row',
    flexWrap: 'wrap',
    alignItems: 'center',
    columnGap: spacing.sm,
  },
  title: {maxWidth: '100%'},
  // Like the stroke of a marker under the words.
  marker: {position: 'absolute', left: 0, right: 0, bottom: 0},
});
