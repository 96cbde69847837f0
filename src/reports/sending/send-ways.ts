import type {IconName} from '#/ui/kit/icon-drawings';
import type {ReportFormat} from './sent-reports';

/** A way in which a report reaches its customer. */
export interface SendWay {
  format: Exclude<ReportFormat, 'brigade'>;
  /** The usual way has the floating button; that through a blank, a row for each blank. */
  place: 'floating' | 'tile' | 'blanks';
  icon: IconName;
  title: string;
  /** The title for a new version; without one, the way is for drafts only. */
  newVersion: string | null;
  /** How it is read out, where the title doesn't say enough. */
  label?: string;
  needsServer?: boolean;
}

export const SEND_WAYS: readonly SendWay[] = [
  {
    format: 'pdf',
    place: 'floating',
    icon: 'file-text',
    title: 'PDF',
    newVersion: 'PDF · новая версия',
    label: 'Отправить PDF',
  },
  {
    format: 'link',
    place: 'tile',
    icon: 'link',
    title: 'Ссылкой',
    newVersion: 'Ссылкой (новая версия)',
    needsServer: true,
  },
  {
    format: 'excel',
    place: 'tile',
    icon: 'file-spreadsheet',
    title: 'Excel',
    newVersion: 'Excel',
    needsServer: true,
  },
  {format: 'verbal', place: 'tile', icon: 'handshake', title: 'Принят на словах', newVersion: null},
  {
    format: 'template',
    place: 'blanks',
    icon: 'file-spreadsheet',
    title: 'Бланки заказчиков',
    newVersion: 'Бланки заказчиков',
    needsServer: true,
  },
];
