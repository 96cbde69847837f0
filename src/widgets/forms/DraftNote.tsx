import {draftSavedLabel} from '#/ledger/output/draft-pool';
import {askBeforeLoss} from '#/ui/dialogs/ask-before-loss';
import {Muted} from '#/ui/kit/Text';
import {TextLink} from '#/ui/kit/TextLink';

type DraftNoteProps = {
  savedAt: string;
  /** Throws the draft away, where no other button of the form does. */
  onDrop?: () => void;
};

/** Says that a form goes on with what was entered on an earlier visit. */
export function DraftNote({savedAt, onDrop}: DraftNoteProps) {
  const askToDrop = (drop: () => void) =>
    askBeforeLoss('Начать заново?', 'То, что вы ввели здесь, пропадёт.', 'Начать заново', drop);
  return (
    <>
      <Muted>
        {`Черновик от ${draftSavedLabel(savedAt) || 'прошлого раза'} - продолжаете с того же места.`}
      </Muted>
      {onDrop && <TextLink title="Начать заново" onPress={() => askToDrop(onDrop)} />}
    </>
  );
}
