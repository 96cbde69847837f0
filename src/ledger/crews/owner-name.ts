import {DomainError} from '#/db/domain-error';

export const OWNER_NAME_MAX = 80;

/** The name a new team space gets; as an owner's name it says nothing. */
export const DEFAULT_SPACE_NAME = 'Объекты бригады';

/** The owner's name as crews see it, or none. */
export function ownerDisplayName(spaceName: string | null): string | null {
  const name = spaceName?.trim() ?? '';
  return name === '' || name === DEFAULT_SPACE_NAME ? null : name;
}

/** Controls, breaks of lines, and the marks that turn the direction of writing. */
const UNSEEN = /[\p{Cc}\u2028-\u202e\u2066-\u2069\ufeff]/u;

/** The name as it is sent: words with single spaces between them. */
export function cleanOwnerName(text: string): string {
  if (UNSEEN.test(text)) {
    throw new DomainError('Имя для бригады: без служебных символов и переводов строки');
  }
  const name = text.trim().split(/\s+/).join(' ');
  if (name.length < 1 || name.length > OWNER_NAME_MAX) {
    throw new DomainError(`Имя для бригады: от 1 до ${OWNER_NAME_MAX} символов`);
  }
  return name;
}
