/*
 * Shows an empty screen in place of voice input, with one button that opens a form to fill in by
 * hand. `VoiceByHand` chooses the texts and the form, `ByHand` draws them: the mode 'receipt'
 * leads to a new purchase, any other mode or none to a new output.
 */
import {Button} from '#/ui/kit/Button';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {fromSheet} from '#/ui/navigation/from-sheet';

type CaptureProps = {objectId?: string};

export function VoiceByHand({objectId, mode}: CaptureProps & {mode?: string}) {
  return (
    <ByHand
      title="Голос ещё не готов"
      hint="Пока это вносится вручную."
      button="Ввести вручную"
      form={mode === 'receipt' ? '/purchase/new' : '/output/new'}
      objectId={objectId}
    />
  );
}

type ByHandProps = CaptureProps & {
  title: string;
  hint: string;
  button: string;
  form: '/output/new' | '/purchase/new';
};

/** Nothing is recognised yet: the sheet that would listen or look leads to the form instead. */
function ByHand({title, hint, button, form, objectId}: ByHandProps) {
  // Without an object the form gets no `objectId` parameter at all.
  const open = () => fromSheet({pathname: form, params: objectId ? {objectId} : {}});
  return (
    <EmptyScreen title={title} hint={hint}>
      <Button title={button} icon="pencil" onPress={open} />
    </EmptyScreen>
  );
}
