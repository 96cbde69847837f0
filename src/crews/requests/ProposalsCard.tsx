/*
 * Shows the works that a crew proposes within a request and lets the owner settle the open ones.
 * Each open proposal has its own form, whose step selects what is drawn: the first two buttons, a
 * question about a similar work already priced, or the fields for a price. What the search found
 * is kept in the form as its target and decides which fields appear. A finished decision goes up
 * with its proposal through onAccept, a refusal through onReject.
 */
import {useState} from 'react';
import type {Database} from '#/db/database';
import {formatRub, parseRubles} from '#/domain';
import type {OwnerRequest, ProposalLine} from '#/server/formats/team/requests';
import type {ProposalDecision} from '#/team/proposals/accept';
import {suggestTarget} from '#/team/proposals/accept';
import {openProposals, proposalText} from '#/team/proposals/proposal';
import {askDespite} from '#/ui/dialogs/ask-despite';
import {isTyped} from '#/ui/forms/typed';
import {Button} from '#/ui/kit/Button';
import {Card, Gap} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {Body, Muted} from '#/ui/kit/Text';
import {Toggle} from '#/ui/kit/Toggle';
import {useLossQuestion} from '#/widgets/forms/useLossQuestion';
import {UnitChoice} from '#/widgets/prices/UnitChoice';
import type {ProposalForm} from './proposal-form';
import {
  asNewWork,
  decisionOf,
  lossDoubts,
  proposalOutcome,
  startForm,
  withSuggestion,
  withTargetTaken,
} from './proposal-form';

type Deciding = {
  db: Database;
  req: OwnerRequest;
  busy: boolean;
  /**
   * Reached from the last step only, through a dialog that is given the price doubts found in the
   * decision.
   */
  onAccept: (proposal: ProposalLine, decision: ProposalDecision) => void;
  onReject: (proposal: ProposalLine) => void;
};

/**
 * Without editable, open proposals appear as plain outcome text like the settled ones, and a
 * closing note says when they can be decided. An absent or empty list gives no card at all.
 */
export function ProposalsCard({editable, ...deciding}: Deciding & {editable: boolean}) {
  const {proposals = []} = deciding.req;
  if (proposals.length === 0) return null;
  const isOpen = openProposals(deciding.req).length > 0;
  return (
    <Card>
      <Body bold>Бригада предлагает работу</Body>
      {isOpen && editable && (
        <Muted>
          Этой работы нет в вашем прайсе объекта. Добавьте её - строка станет обычной работой
          записи, или отклоните строку.
        </Muted>
      )}
      {proposals.map(p =>
        editable && p.status === 'open' ? (
          <OpenProposal key={p.id} p={p} {...deciding} />
        ) : (
          <Muted key={p.id}>{proposalOutcome(p)}</Muted>
        ),
      )}
      {isOpen && !editable && <Muted>Решить по строкам можно, пока запись ждёт приёмки.</Muted>}
    </Card>
  );
}

/**
 * One proposal's way from the crew's wording to a decision. The cancel button only puts the step
 * back to idle, so what was typed stays in the form.
 */
export function OpenProposal({db, req, p, busy, onAccept, onReject}: Deciding & {p: ProposalLine}) {
  // Filled from the proposal at mount; a later change of the proposal does not reset it.
  const [form, setForm] = useState(() => startForm(p));
  const {step, target} = form;
  // Derived anew from the form on each render. While there is none, the last button is disabled
  // and its handler does nothing, so onAccept gets a decision in every case.
  const decision = decisionOf(form);
  const secondary = {kind: 'secondary', disabled: busy} as const;
  // Merges into the latest form rather than the rendered one, so two changes in a row do not undo
  // each other.
  const change = (changed: Partial<ProposalForm>) => setForm(old => ({...old, ...changed}));
  // The price list belongs to an object, so a request without one leaves the form as it is.
  const suggest = () => {
    if (!req.object_id) return;
    // Name and unit are taken from a fresh form, which means the crew's own proposal: the current
    // form may hold text from an earlier, cancelled attempt.
    const {name, unit} = startForm(p);
    setForm(withSuggestion(form, suggestTarget(db, req.object_id, {name, unit})));
  };
  return (
    <>
      <Gap size={0} />
      <Body>{proposalText(p)}</Body>
      {step === 'idle' && (
        <>
          <Button title="Добавить в прайс объекта и принять" disabled={busy} onPress={suggest} />
          <Button {...secondary} title="Отклонить строку" onPress={() => onReject(p)} />
        </>
      )}
      {step === 'ask' && target.kind !== 'none' && (
        <>
          <Body>
            {`${form.same ? 'Такая работа уже есть' : 'Похоже на'} «${target.name}» (${target.unit}) - взять её?`}
          </Body>
          <Muted>
            {target.kind === 'object'
              ? 'Она уже в прайсе объекта.'
              : 'Она в основном прайсе - добавится в объект.'}
          </Muted>
          <Button title="Да, взять её" disabled={busy} onPress={() => setForm(withTargetTaken)} />
          <Button
            {...secondary}
            title="Нет, новая работа"
            onPress={() => setForm(asNewWork(form, p))}
          />
        </>
      )}
      {step === 'form' && (
        <>
          <ProposalFields form={form} asked={p.price ?? null} change={change} />
          <Button
            title="Добавить и принять строку"
            disabled={busy || !decision}
            onPress={() =>
              decision &&
              askDespite(
                'Проверьте цену',
                lossDoubts(decision),
                {text: 'Добавить всё равно', onPress: () => onAccept(p, decision)},
                {mend: 'Исправить'},
              )
            }
          />
          <Button {...secondary} title="Отмена" onPress={() => change({step: 'idle'})} />
        </>
      )}
    </>
  );
}

type ProposalFieldsProps = {
  form: ProposalForm;
  /** The price that the crew names. */
  asked: number | null;
  change: (changed: Partial<ProposalForm>) => void;
};

/**
 * The target decides what has to be entered. A new work needs a name, a unit and the choice about
 * the main price list; the owner's price is asked unless the work already stands in the object;
 * the crew's rate can be entered in each case.
 */
function ProposalFields({form, asked, change}: ProposalFieldsProps) {
  const {target} = form;
  // A snapshot from the mount, with no setter taken. Comparing it with the current form tells
  // whether something was typed since the fields opened; cancelling unmounts them, so reopening
  // takes a new snapshot.
  const [opened] = useState(form);
  useLossQuestion(isTyped(opened, form));
  return (
    <>
      {target.kind === 'none' ? (
        <>
          <Field label="Название" value={form.name} onChangeText={name => change({name})} />
          <UnitChoice value={form.unit} onChange={unit => change({unit})} />
          <Toggle
            label="…и в основной прайс"
            hint="Для следующих объектов."
            value={form.alsoDefault}
            onChange={alsoDefault => change({alsoDefault})}
          />
        </>
      ) : (
        <Muted>{`Работа «${target.name}» (${target.unit})`}</Muted>
      )}
      {target.kind !== 'object' && (
        <Field
          label="Ваша цена на объекте, ₽"
          parse={parseRubles}
          value={form.ownerPrice}
          onChangeText={ownerPrice => change({ownerPrice})}
        />
      )}
      {target.kind === 'none' && <Muted>Сколько за неё платит вам заказчик.</Muted>}
      <Field
        label="Ставка бригады, ₽ (пусто - как сейчас)"
        parse={parseRubles}
        value={form.brigadePrice}
        onChangeText={brigadePrice => change({brigadePrice})}
      />
      {target.kind === 'object' && asked !== null && (
        <Muted>
          {`Бригада просит ${formatRub(asked)} - впишите, если согласны на новую ставку по этой работе.`}
        </Muted>
      )}
    </>
  );
}
