import {Listeners} from '#/domain/waiting/listeners';

export type DialogButton = {
  text?: string;
  style?: 'cancel' | 'destructive' | 'default';
  onPress?: () => void;
};

export type AppDialog = {
  id: number;
  title: string;
  message: string;
  buttons: readonly DialogButton[];
  /** Whether a tap beside the card or the back action closes it. */
  cancelable: boolean;
};

let lastId = 0;
let queue: readonly AppDialog[] = [];
const listeners = new Listeners();

function change(next: readonly AppDialog[]): void {
  queue = next;
  listeners.tell();
}

/** Queues a question or a message and returns at once; the answer arrives in the button's action. */
export function appAlert(
  title: string,
  message = '',
  buttons: readonly DialogButton[] = [],
  options: {cancelable?: boolean} = {},
): void {
  lastId += 1;
  const dialog: AppDialog = {
    id: lastId,
    title,
    message,
    buttons: buttons.length > 0 ? buttons : [{text: 'Понятно'}],
    cancelable: options.cancelable ?? buttons.some(button => button.style === 'cancel'),
  };
  change([...queue, dialog]);
}

export function currentDialog(): AppDialog | null {
  return queue[0] ?? null;
}

export const subscribeDialog = listeners.add;

/** The dialog goes first, so that one its action asks for waits behind those already queued. */
export function closeDialog(id: number, button?: DialogButton): void {
  if (!queue.some(dialog => dialog.id === id)) return;
  change(queue.filter(dialog => dialog.id !== id));
  button?.onPress?.();
}

type ShownButton = {
  title: string;
  kind: 'primary' | 'secondary' | 'danger';
  button: DialogButton;
};

/** The buttons as drawn: every answer in its order, then one way out. */
export function shownButtons(buttons: readonly DialogButton[]): ShownButton[] {
  const cancel = buttons.find(button => button.style === 'cancel');
  const answers = buttons.filter(button => button.style !== 'cancel');
  const plain = answers.filter(button => button.style !== 'destructive');
  const kind = (button: DialogButton) => {
    if (button.style === 'destructive') return 'danger';
    return plain.length === 1 && button === plain[0] ? 'primary' : 'secondary';
  };
  return [...answers, ...(cancel ? [cancel] : [])].map(button => ({
    title: button.text ?? 'OK',
    kind: kind(button),
    button,
  }));
}

export function dismissDialog(dialog: AppDialog): void {
  if (!dialog.cancelable) return;
  closeDialog(
    dialog.id,
    dialog.buttons.find(button => button.style === 'cancel'),
  );
}
