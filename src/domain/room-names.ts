import {nameScore} from './named-sites';
import {bathroomSpelt} from './report-model';

/** What any such room is called, and then what one of them is. */
const CALLED_ALIKE = [
  {any: ['санузел'], one: ['туалет', 'ванная']},
  {any: ['комната'], one: ['спальня', 'детская', 'кабинет']},
  {any: ['зал', 'гостиная'], one: ['комната']},
  {any: ['коридор', 'прихожая'], one: []},
];

const ROOMS = [
  ...CALLED_ALIKE.flatMap(({any, one}) => [...one, ...any]),
  ...['кухня', 'столовая', 'душевая', 'холл', 'балкон', 'лоджия'],
  ...['кладовая', 'гардеробная', 'постирочная', 'котельная'],
];

/** The kind of room that a text speaks of: «Гостевой с/у», «Ванная комната», «Кухня-гостиная». */
function kindIn(text: string): string | undefined {
  const [first, ...others] = ROOMS.filter(room => nameScore(text, room) > 0);
  return others.every(room => room === 'комната') || text.includes('-') ? first : undefined;
}

/** The kind of room that a text is but the name of, as «кухни» or «Спальня 2»: «Дверь в спальню» is none. */
export function roomKind(text: string): string | undefined {
  const said = bathroomSpelt(text);
  return nameScore(said, ROOMS.join(' ')) === nameScore(said, said) ? kindIn(said) : undefined;
}

/** «Санузел» may be what others call «Ванная», but «Туалет» isn't. */
export function isCalledLike(name: string, room: string): boolean {
  const kinds = [roomKind(name), kindIn(bathroomSpelt(room))];
  if (kinds[0] === kinds[1]) return kinds[0] !== undefined;
  return CALLED_ALIKE.some(
    ({any, one}) =>
      kinds.some(kind => kind && any.includes(kind)) &&
      kinds.every(kind => kind && [...any, ...one].includes(kind)),
  );
}
