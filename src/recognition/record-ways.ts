import {features} from '#/ui/features';
import type {IconName} from '#/ui/kit/Icon';

interface RecordWay {
  icon: IconName;
  label: string;
  pathname: '/voice' | '/receipt' | '/output/new' | '/purchase/new';
}

/** The quickest way to record a day's work: the form itself, as long as speech isn't understood. */
export const workWay: RecordWay = features.voice
  ? {icon: 'mic', label: 'Надиктовать выработку', pathname: '/voice'}
  : {icon: 'pencil', label: 'Выработка вручную', pathname: '/output/new'};
