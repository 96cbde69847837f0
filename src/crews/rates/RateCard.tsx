/*
 * Draws the card of one work's rate, with its current prices, the choice of how it is paid and a
 * preview of the draft. It keeps no state: each change goes up through onChange as a whole new
 * draft, and the parent hands it back.
 */
import type {Rate} from '#/server/formats/team/crews';
import {Card} from '#/ui/kit/Card';
import {Choice} from '#/ui/kit/Choice';
import {Field} from '#/ui/kit/Field';
import {Body, Muted} from '#/ui/kit/Text';
import type {RateDraft} from './rate-drafts';
import {
  basePriceLine,
  hasNumber,
  objectPriceLine,
  parseShare,
  parseSum,
  ratePreview,
  withMode,
} from './rate-drafts';

const MODES = [
  {value: 'share', label: '%'},
  {value: 'fixed', label: '₽'},
  {value: 'none', label: 'Без цены'},
] as const;
/**
 * Inheriting is offered only for a single object, since the crew's own rate has nothing above it
 * to follow.
 */
const OBJECT_MODES = [{value: 'inherit', label: 'Как у бригады'}, ...MODES] as const;

const FIELDS = {
  share: {label: 'Доля, %', parse: parseShare},
  fixed: {label: 'Сумма за единицу, ₽', parse: parseSum},
};

type RateCardProps = {
  rate: Rate;
  draft: RateDraft;
  objectMode: boolean;
  objectName: (id: string) => string;
  onChange: (draft: RateDraft) => void;
};

export function RateCard({rate, draft, objectMode, objectName, onChange}: RateCardProps) {
  // False for the modes without a number, which hides the input. Otherwise it carries both the
  // label and the parser, so a share is never read as a sum.
  const field = hasNumber(draft.mode) && FIELDS[draft.mode];
  return (
    <Card>
      <Body bold>{`${rate.name} · ${rate.unit}`}</Body>
      <Muted>{basePriceLine(rate)}</Muted>
      {!objectMode &&
        rate.objects.map(prices => (
          <Muted key={prices.object_work_id}>
            {objectPriceLine(objectName(prices.object_id), prices)}
          </Muted>
        ))}
      <Choice
        options={objectMode ? OBJECT_MODES : MODES}
        value={draft.mode}
        onChange={mode => onChange(withMode(draft, mode))}
      />
      {field && (
        <Field
          {...field}
          name={`${field.label}: ${rate.name}`}
          value={draft.text}
          onChangeText={text => onChange({...draft, text})}
        />
      )}
      <Muted>{ratePreview(draft, rate)}</Muted>
    </Card>
  );
}
