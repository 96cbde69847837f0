/*
 * Gives the Russian title under which a command is shown to the user, with a general word for
 * kinds this build doesn't know.
 */
import type {CommandKind} from './payloads';
import {isCommandKind} from './payloads';

/**
 * The `Record` type demands a title for every `CommandKind`, so adding a kind to the payloads
 * without adding it here fails type checking.
 */
const NAMES: Record<CommandKind, string> = {
  work_type_price: 'Цена работы',
  object_work_price: 'Цена работы на объекте',
  output_create: 'Новая выработка',
  output_edit: 'Правка выработки',
  purchase_create: 'Новая закупка',
  stock_move: 'Перемещение материала',
  writeoff: 'Списание материала',
  price_import: 'Загрузка прайса',
  object_rename: 'Название объекта',
  cash_op_create: 'Новая операция с деньгами',
  cash_op_edit: 'Правка операции с деньгами',
  cash_op_delete: 'Удаление операции с деньгами',
  object_edit: 'Данные объекта',
  output_delete: 'Удаление выработки',
  purchase_edit: 'Правка закупки',
  purchase_delete: 'Удаление закупки',
  writeoff_edit: 'Правка списания',
  writeoff_delete: 'Удаление списания',
  stock_move_edit: 'Правка перемещения',
  stock_move_delete: 'Удаление перемещения',
  object_create: 'Новый объект',
  object_status: 'Статус объекта',
  object_markup: 'Наценка на объекте',
  object_work_add: 'Новая работа на объекте',
  object_work_remove: 'Удаление работы с объекта',
  work_type_create: 'Новая работа',
  work_type_edit: 'Правка работы',
  work_type_delete: 'Удаление работы',
  work_price_cascade: 'Цена работы на объектах',
  material_create: 'Новый материал',
  material_edit: 'Правка материала',
  norm_set: 'Норма расхода',
  norm_delete: 'Удаление нормы расхода',
  buy_item_add: 'Новая позиция «Купить»',
  buy_item_edit: 'Правка позиции «Купить»',
  buy_item_done: 'Отметка о покупке',
  buy_item_delete: 'Удаление позиции «Купить»',
  attach_photo: 'Новое вложение',
  detach_photo: 'Удаление вложения',
};

/** What the user did on the computer. A newer cabinet may know more. */
export function commandName(kind: string): string {
  // `isCommandKind` narrows the plain string before the lookup, so the result is never undefined:
  // "norm_set" gives «Норма расхода», while an unknown kind gives «Изменение».
  return isCommandKind(kind) ? NAMES[kind] : 'Изменение';
}
