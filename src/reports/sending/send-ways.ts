import type {IconName} from '#/ui/kit/icon-drawings';
import type {ReportFormat} from './sent-reports';

/** A way in which a report reaches its customer. */
export interface SendWay {
  format: ReportFormat;
  icon: IconName;
  title: string;
  /** The title for a new version; without one, the way is for drafts only. */
  newVersion: string | null;
  /** The usual way has the floating button, which is read out like this. */
  floating?: string;
}

export const SEND_WAYS: readonly SendWay[] = [
  {
    format: 'pdf',
    icon: 'file-text',
    title: 'PDF',
    newVersion: 'PDF · новая версия',
    floating: 'Отправить PDF',
  },
  {format: 'verbal', icon: 'handshake', title: 'Принят на словах', newVersion: null},
];
