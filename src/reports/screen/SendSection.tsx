/*
 * Draws the ways to send as tiles and the customer's blanks as a menu, and leaves the sending to
 * its parent. A tile sends its format alone, while a blank is sent together with the one format
 * that the whole group of blanks shares.
 */
import type {Template} from '#/reports/blanks/templates';
import type {ReportFormat} from '#/reports/sending/sent-reports';
import {ActionTiles} from '#/ui/kit/ActionTiles';
import {MenuGroup} from '#/ui/kit/MenuGroup';
import {Muted, Title} from '#/ui/kit/Text';
import type {SendBlock} from './send-block';

type SendSectionProps = {
  send: SendBlock;
  onSend: (format: ReportFormat, blank?: Template) => void;
  onSaveEdits: () => void;
};

/** The ways to the customer besides the usual one, which has the floating button. */
export function SendSection({send, onSend, onSaveEdits}: SendSectionProps) {
  const {blanks} = send;
  // The save action joins the formats in one list, so the row of tiles is left out only when there
  // is neither a format nor anything to save.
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
      {send.note && <Muted>{send.note}</Muted>}
      {blanks && (
        <>
          <Title>{blanks.title}</Title>
          <MenuGroup
            rows={blanks.templates.map(blank => ({
              key: blank.id,
              icon: blanks.icon,
              title: blank.name,
              hint: 'бланк заказчика, Excel',
              onPress: () => onSend(blanks.format, blank),
            }))}
          />
        </>
      )}
    </>
  );
}
