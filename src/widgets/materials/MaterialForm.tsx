/*
 * Draws the fields of a material, new or edited. It keeps no state of its own: values come from
 * `form.fields`, and each control sends a patch with one key through `enter`. Numbers stay as
 * typed text until the button is pressed; then `cardOf` makes the card from the fields and
 * `initial`, and `onSubmit` gets it.
 */
import {parseQty, parseRubles} from '#/domain';
import type {Material, MaterialCard} from '#/ledger/stock/materials';
import {attempt} from '#/ui/errors/show-error';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Choice} from '#/ui/kit/Choice';
import {Field} from '#/ui/kit/Field';
import {Muted, Warning} from '#/ui/kit/Text';
import type {FormFields} from '#/widgets/forms/useNewForm';
import type {MaterialFields} from './material-fields';
import {cardOf, MATERIAL_KINDS, UNIT_CHOICES, unitWarning} from './material-fields';
import {SimilarHint} from './SimilarHint';

type MaterialFormProps = {
  /** The material to edit; none for a new one. */
  initial?: Material;
  /**
   * Held by the caller. With `useNewForm`, `enter` merges each patch into the latest fields, so
   * two changes in a row both stay.
   */
  form: FormFields<MaterialFields>;
  submitTitle: string;
  /**
   * Runs in the same `attempt` as `cardOf`: if that throws, nothing is submitted.
   */
  onSubmit: (card: Required<MaterialCard>) => void;
  /** What a new one may turn out to be. */
  known?: {materials: readonly Material[]; onPick: (material: Material) => void};
};

/**
 * The unit warning depends on `initial`: it can show only while the chosen unit differs from the
 * stored one, so choosing the old unit again clears it, and a new material has none. Resource and
 * client price are drawn for `reusable` alone, but a change of kind patches only `kind`, so text
 * typed there is still in the fields that go to `cardOf`.
 */
export function MaterialForm({initial, form, submitTitle, onSubmit, known}: MaterialFormProps) {
  const {fields, enter} = form;
  return (
    <>
      <Card>
        <Field
          label="Название *"
          placeholder="Коронка алмазная 68 мм"
          value={fields.name}
          onChangeText={name => enter({name})}
        />
        {known && (
          <SimilarHint name={fields.name} existing={known.materials} onPick={known.onPick} />
        )}
        <Choice
          label="Единица"
          options={UNIT_CHOICES}
          value={fields.unit}
          onChange={unit => enter({unit})}
        />
        <Warning
          text={initial && initial.unit !== fields.unit && unitWarning(initial, fields.unit)}
        />
        <Choice
          label="Тип"
          options={MATERIAL_KINDS}
          value={fields.kind}
          onChange={kind => enter({kind})}
        />
        {fields.kind === 'reusable' && (
          <>
            <Muted>
              Коронка, бур, диск: на объект не списывается, а «используется». Объекту в
              себестоимость - доля цены, заказчику в отчёт - цена ниже.
            </Muted>
            <Field
              label="Ресурс - на сколько объектов хватает"
              value={fields.resource}
              onChangeText={resource => enter({resource})}
              keyboardType="number-pad"
              parse={parseQty}
            />
            <Field
              label="Цена для заказчика, ₽ (пусто - по цене покупки)"
              value={fields.billPrice}
              onChangeText={billPrice => enter({billPrice})}
              parse={parseRubles}
            />
          </>
        )}
        <Field
          label="Подсветить, когда остаток ≤"
          value={fields.threshold}
          onChangeText={threshold => enter({threshold})}
          parse={parseQty}
        />
      </Card>
      <Button
        title={submitTitle}
        onPress={() => void attempt(() => onSubmit(cardOf(fields, initial)))}
      />
    </>
  );
}
