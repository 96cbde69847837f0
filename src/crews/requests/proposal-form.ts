import type {WorkUnit} from '#/domain';
import {formatRub, kopecksToInput, workUnits} from '#/domain';
import type {ProposalLine} from '#/server/formats/team/requests';
import type {ProposalDecision, ProposalTarget} from '#/team/proposals/accept';
import {proposalText} from '#/team/proposals/proposal';
import {readPrice} from './edit-form';

/** The owner on his way to taking a proposed work into the object's price list. */
export interface ProposalForm {
  step: 'idle' | 'ask' | 'form';
  target: ProposalTarget;
  /** Whether the target is the very work that was proposed. */
  same: boolean;
  name: string;
  unit: WorkUnit;
  alsoDefault: boolean;
  ownerPrice: string;
  brigadePrice: string;
}

const NEW_WORK: ProposalTarget = {kind: 'none'};

export function startForm({name, unit, price}: ProposalLine): ProposalForm {
  const asked = typeof price === 'number' ? kopecksToInput(price) : '';
  return {
    step: 'idle',
    target: NEW_WORK,
    same: false,
    name,
    unit: workUnits().find(known => known === unit) ?? 'шт',
    alsoDefault: false,
    // What the customer pays for it only the owner knows: at the crew's own price nothing is left for him.
    ownerPrice: '',
    brigadePrice: asked,
  };
}

export function withSuggestion(
  form: ProposalForm,
  {target, same}: Pick<ProposalForm, 'target' | 'same'>,
): ProposalForm {
  return target.kind === 'none'
    ? {...form, target, same, step: 'form'}
    : {...form, target, same, step: 'ask', ownerPrice: kopecksToInput(target.price)};
}

/** The crew has a rate for a work of the object already: it stays unless the owner types another. */
export function withTargetTaken(form: ProposalForm): ProposalForm {
  const brigadePrice = form.target.kind === 'object' ? '' : form.brigadePrice;
  return {...form, step: 'form', brigadePrice};
}

export function asNewWork(form: ProposalForm, proposal: ProposalLine): ProposalForm {
  const {ownerPrice, brigadePrice} = startForm(proposal);
  return {...form, step: 'form', target: NEW_WORK, ownerPrice, brigadePrice};
}

/** Null while the form is not valid. */
export function decisionOf(form: ProposalForm): ProposalDecision | null {
  const {target, name, unit, alsoDefault} = form;
  const ownerPrice = readPrice(form.ownerPrice);
  const brigadePrice = readPrice(form.brigadePrice);
  if (ownerPrice === null || (brigadePrice === null && form.brigadePrice.trim())) return null;
  if (target.kind === 'none' && !name.trim()) return null;
  return {target, name, unit, ownerPrice, alsoDefault, brigadePrice};
}

/** What the crew would get beyond what the customer pays. */
export function lossDoubts({ownerPrice, brigadePrice}: ProposalDecision): string[] {
  if (brigadePrice === null || brigadePrice <= ownerPrice) return [];
  return [
    `Заказчик платит ${formatRub(ownerPrice)}, а бригада получит ${formatRub(brigadePrice)}.`,
  ];
}

/** A proposal with what became of it. */
export function proposalOutcome(proposal: ProposalLine): string {
  const {status, reason} = proposal;
  if (status === 'open') return proposalText(proposal);
  const verdict = status === 'accepted' ? 'добавлена в прайс' : 'отклонена';
  return `${proposalText(proposal)} · ${verdict}${reason ? `: ${reason}` : ''}`;
}
