import {draftSavedLabel} from '#/ledger/output/draft-pool';
import {appAlert} from '#/ui/dialogs/app-alert';
import {Muted} from '#/ui/kit/Text';
import {TextLink} from '#/ui/kit/TextLink';

type DraftNoteProps = {
  savedAt: string;
  /** Throws the draft away, where no other button of the form does. */
  onDrop?: () => void;
};

/** Says that a form goes on with what was entered on an earlier visit. */
export function DraftNote({savedAt, onDrop}: DraftNoteProps) {
  const askToDrop = () =>
    appAlert('Начать заново?', 'То, что вы ввели здесь, пропадёт.', [
      {text: 'Отмена', style: 'cancel'},
      {text: 'Начать заново', style: 'destructive', onPress: onDrop},
    ]);
  return (
    <>
      <Muted>
        {`Черновик от ${draftSavedLabel(savedAt) || 'прошлого раза'} - продолжаете с того же места.`}
      </Muted>
      {onDrop && <TextLink title="Начать заново" onPress={askToDrop} />}
    </>
  );
}
