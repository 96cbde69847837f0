/*
 * Works out which ways of sending a report the screen offers. sendBlock filters SEND_WAYS by
 * whether sending is allowed and the network is there, sorts the rest by their place on the
 * screen, and words them by whether the session is still a draft. It keeps no state, so a change
 * of network or session calls for a new block.
 */
import type {Template} from '#/reports/blanks/templates';
import {MAX_LINK_PHOTOS} from '#/reports/sending/report-links';
import type {SendWay} from '#/reports/sending/send-ways';
import {SEND_WAYS} from '#/reports/sending/send-ways';
import type {ReportSession} from '#/reports/session/transitions';
import {isDraft} from '#/reports/session/transitions';

/** What the phone has at hand for sending. */
export interface SendMeans {
  online: boolean;
  /** Whether a link to the report is being made. */
  linking: boolean;
  templates: readonly Template[];
}

interface SendButton extends Pick<SendWay, 'format' | 'icon' | 'title'> {
  /** How it is read out. */
  label: string;
}

export interface SendBlock {
  title: string | null;
  /** The screen leaves room for it. */
  floating: SendButton | null;
  /** Beside it: the tile stands below all lines of a long report. */
  link: SendButton | null;
  tiles: SendButton[];
  canSaveEdits: boolean;
  note: string | null;
  blanks: (SendButton & Pick<SendMeans, 'templates'>) | null;
}

export function sendBlock(
  session: ReportSession,
  canSend: boolean,
  {online, linking, templates}: SendMeans,
): SendBlock {
  const draft = isDraft(session);
  const open = SEND_WAYS.filter(way => canSend && (online || !way.needsServer));
  // A draft takes title, any other session newVersion. A way whose chosen title is missing is left
  // out, so one without newVersion is not offered again once the report is no longer a draft.
  const offered = (wanted: SendWay['place']) =>
    open.flatMap(({format, place, icon, label, ...titles}) => {
      const title = draft ? titles.title : titles.newVersion;
      return place === wanted && title ? [{format, icon, title, label: label ?? title}] : [];
    });
  const [blanks] = offered('blanks');
  const tiles = offered('tile');
  return {
    title: canSend ? (draft ? 'Отправить заказчику' : 'Отправить новую версию') : null,
    floating: offered('floating')[0] ?? null,
    link: tiles.find(({format}) => format === 'link') ?? null,
    tiles,
    canSaveEdits: !draft && session.dirty,
    note: [sendNote(online, linking), photosNote(session)].filter(Boolean).join(' ') || null,
    blanks: blanks && templates.length > 0 ? {...blanks, templates} : null,
  };
}

function photosNote({model}: ReportSession): string | null {
  // Without a model the count is 0 and no note is given. Exactly MAX_LINK_PHOTOS photos give none
  // either; one more does.
  const photos = model?.photos.length ?? 0;
  return photos > MAX_LINK_PHOTOS
    ? `Фото за период ${photos}, заказчик увидит первые ${MAX_LINK_PHOTOS}.`
    : null;
}

function sendNote(online: boolean, linking: boolean): string | null {
  // Being offline comes first: a link in the making is not announced then.
  if (!online) {
    return 'Ссылка, Excel и бланки заказчиков собираются на сервере - нужна сеть. PDF работает и без сети.';
  }
  return linking ? 'Готовлю ссылку…' : null;
}
