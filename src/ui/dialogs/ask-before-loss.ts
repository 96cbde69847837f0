import {appAlert} from './app-alert';

/** Before something goes for good: `answer` names what the button does. */
export function askBeforeLoss(
  title: string,
  loss: string,
  answer: string,
  onPress: () => void,
): void {
  appAlert(title, loss, [
    {text: 'Отмена', style: 'cancel'},
    {text: answer, style: 'destructive', onPress},
  ]);
}
