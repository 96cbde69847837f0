import type {FileRef} from '#/server/client/requests';
import {KeloError} from '#/server/errors';

const isPhoto = (type: string) => type.startsWith('image/');

/** Names the files by their places, counted from 0, among all that were to be sent. */
export function unreadableText(places: readonly number[], types: readonly string[]): string {
  const numbers = places.map(place => place + 1).join(', ');
  const which = types.length > 1 ? ` ${numbers} из ${types.length}` : '';
  return places.every(place => isPhoto(types[place]!))
    ? `Не удалось прочитать фото${which}. Снимите заново или сохраните в формате JPEG.`
    : `Не удалось прочитать файл${which}.`;
}

/** Lost or damaged files, and photos of which this device can't make a JPEG. Nothing was sent. */
export class UnreadableFiles extends KeloError {
  constructor(
    readonly files: readonly FileRef[],
    all: readonly FileRef[],
  ) {
    const places = files.map(file => all.indexOf(file));
    super(
      'rejected',
      unreadableText(
        places,
        all.map(({type}) => type),
      ),
    );
  }
}
