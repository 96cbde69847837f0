import type {ReportFormat} from '#/reports/sending/sent-reports';
import {ActionTiles} from '#/ui/kit/ActionTiles';
import {Title} from '#/ui/kit/Text';
import type {ReportView} from './shown-blocks';

type SendSectionProps = {
  send: ReportView['send'];
  onSend: (format: ReportFormat) => void;
  onSaveEdits: () => void;
};

/** The ways to the customer besides the usual one, which has the floating button. */
export function SendSection({send, onSend, onSaveEdits}: SendSectionProps) {
  const tiles = [
    ...send.tiles.map(({format, icon, title}) => ({
      icon,
      label: title,
      onPress: () => onSend(format),
    })),
    ...(send.canSaveEdits
      ? [{icon: 'save' as const, label: 'Сохранить изменения', onPress: onSaveEdits}]
      : []),
  ];
  return (
    <>
      {send.title && <Title>{send.title}</Title>}
      {tiles.length > 0 && <ActionTiles tiles={tiles} />}
    </>
  );
}
