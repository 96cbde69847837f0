import type {Money} from '#/domain';
import type {AcceptanceDoubt} from '#/team/owner/inbox/acceptance-doubts';
import {askAboutRecorded} from '#/widgets/forms/useWorkQuestion';

export const AGAIN = 'Принять ещё раз';
const INSTEAD = 'Принять вместо моей';

/** Whether a crew's work takes the place of what the owner has entered of it, or comes on top of that. */
export function askAboutOwn(
  {recorded, own}: Extract<AcceptanceDoubt, {kind: 'own'}>,
  again: (recorded: Money) => void,
  instead: (own: readonly string[]) => void,
): void {
  const proceed = {text: AGAIN, onPress: () => again(recorded.total)};
  askAboutRecorded(recorded, proceed, {
    advice: `Если вы внесли её сами, нажмите «${INSTEAD}»: материал перейдёт в эту запись, другие ваши работы останутся, и бригада получит за неё.`,
    ways: [{text: INSTEAD, onPress: () => instead(own)}],
  });
}
