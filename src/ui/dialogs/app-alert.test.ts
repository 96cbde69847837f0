/*
 * Drives the dialog queue through its exported functions and looks at what is current after each
 * step. The queue is module state that outlives a test, so the cleanup below empties it and later
 * tests start with nothing open. Answering goes through `closeDialog` with a button, a tap beside
 * the card through `dismissDialog`, which picks the button itself. The table at the end needs no
 * queue: it checks only the order and look in which buttons are drawn.
 */
import {afterEach, describe, expect, it, vi} from 'vitest';
import {
  appAlert,
  closeDialog,
  currentDialog,
  dismissDialog,
  shownButtons,
  subscribeDialog,
} from './app-alert';

function current() {
  const dialog = currentDialog();
  if (!dialog) throw new Error('no dialog is open');
  return dialog;
}

afterEach(() => {
  // Closed without a button, a dialog runs no action, so the cleanup can't queue another one and
  // the loop comes to an end.
  while (currentDialog()) closeDialog(current().id);
});

describe('the queue', () => {
  it('answers dialogs in the order they came, those asked for by an answer last', () => {
    // The third dialog is asked for only while the first is being answered. By then the first has
    // left the queue and the second waits in it, so the third lands behind the second.
    appAlert('Первый', '', [{text: 'Дальше', onPress: () => appAlert('Третий')}]);
    appAlert('Второй');
    const shown = [];
    while (currentDialog()) {
      const {id, title, buttons} = current();
      shown.push(title);
      closeDialog(id, buttons[0]);
    }
    expect(shown).toEqual(['Первый', 'Второй', 'Третий']);
  });

  it('tells listeners before the action of the answer runs', () => {
    const heard: string[] = [];
    appAlert('Удалить?', '', [{onPress: () => heard.push('action')}]);
    // Subscribed after the dialog was queued and stopped before the next one is, so that closing
    // is the one change heard.
    const stop = subscribeDialog(() => heard.push('changed'));
    closeDialog(current().id, current().buttons[0]);
    stop();
    appAlert('Готово');
    expect(heard).toEqual(['changed', 'action']);
  });

  it('runs an answer once, however often its button is pressed', () => {
    const onPress = vi.fn();
    appAlert('Удалить?', '', [{onPress}]);
    const {id, buttons} = current();
    closeDialog(id, buttons[0]);
    // The id is no longer in the queue, so this call returns before it reaches the action.
    closeDialog(id, buttons[0]);
    expect(onPress).toHaveBeenCalledOnce();
  });
});

describe('a tap beside the card', () => {
  it('does nothing where the user has to answer', () => {
    appAlert('Сохранено', 'Отчёт отправлен');
    dismissDialog(current());
    // Without buttons the dialog gets this one. It has no cancel style, so `cancelable` comes out
    // false and the tap leaves the dialog open.
    expect(current().buttons).toEqual([{text: 'Понятно'}]);
  });

  it('counts as the first cancel button', () => {
    const onPress = vi.fn();
    appAlert('Удалить?', '', [{text: 'Удалить'}, {text: 'Отмена', style: 'cancel', onPress}]);
    dismissDialog(current());
    expect(onPress).toHaveBeenCalledOnce();
    expect(currentDialog()).toBeNull();
  });

  it('closes without an action where the caller allows it', () => {
    const onPress = vi.fn();
    // There is no cancel button to find, so the dialog is closed with no button and `onPress`
    // stays untouched.
    appAlert('Выберите', '', [{text: 'Один', onPress}], {cancelable: true});
    dismissDialog(current());
    expect(onPress).not.toHaveBeenCalled();
    expect(currentDialog()).toBeNull();
  });
});

it.each([
  [
    'one way out, last',
    [
      {text: 'Отмена', style: 'cancel'},
      {text: 'Нет', style: 'cancel'},
      {text: 'Удалить', style: 'destructive'},
    ],
    ['Удалить danger', 'Отмена secondary'],
  ],
  [
    'no main answer among several',
    [{text: 'Переименовать'}, {text: 'Заменить бланк'}, {text: 'Удалить', style: 'destructive'}],
    ['Переименовать secondary', 'Заменить бланк secondary', 'Удалить danger'],
  ],
  [
    'a single answer as the main one',
    [{text: 'Отмена', style: 'cancel'}, {}],
    ['OK primary', 'Отмена secondary'],
  ],
] as const)('draws %s', (_, buttons, drawn) => {
  // In the first row the second cancel button is dropped and the first moves to the end. In the
  // last row `{}` is the only plain answer, hence primary, and having no text it reads OK.
  expect(shownButtons(buttons).map(({title, kind}) => `${title} ${kind}`)).toEqual(drawn);
});
