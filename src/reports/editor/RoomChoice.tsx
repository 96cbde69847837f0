/*
 * Lets the user pick a room from chips or type the name of another. The parent holds the chosen
 * room, and this component keeps only the typed text, which also marks the field as open.
 */
import {useState} from 'react';
import {roomKey, roomSpelt} from '#/domain';
import {NOTE_MAX} from '#/ledger/output/outputs';
import {Choice} from '#/ui/kit/Choice';
import {Field} from '#/ui/kit/Field';
import {Muted} from '#/ui/kit/Text';

type RoomChoiceProps = {
  rooms: readonly string[];
  value: string | undefined;
  onChange: (room: string | null) => void;
};

/** The others are found by their typed names. */
const SHOWN = 12;
const NONE = '';
/** No room has a blank key. */
const OTHER = ' ';

/** The room of which an own line charges all work at once, perhaps before it is begun. */
export function RoomChoice({rooms, value, onChange}: RoomChoiceProps) {
  const [typed, setTyped] = useState<string>();
  // Compared by key, so a value spelt differently still finds its room if the keys agree.
  const chosen = rooms.find(room => roomKey(room) === roomKey(value));
  // With 20 rooms and the 15th chosen, 13 are offered: the first 12 and the chosen one.
  const offered = rooms.filter((room, i) => i < SHOWN || room === chosen);
  // Typed text comes first, so the field does not vanish when the text matches a listed room on
  // the way to a longer name. A value that matches no room opens the field too.
  const other = typed ?? (chosen ? undefined : value);
  const type = (name: string) => {
    setTyped(name);
    onChange(roomSpelt(name, rooms) ?? null);
  };
  const choose = (key: string) => {
    if (key === OTHER) return type(other ?? '');
    // Closes the field, since a listed room or none has been picked.
    setTyped(undefined);
    onChange(rooms.find(room => roomKey(room) === key) ?? null);
  };
  return (
    <>
      <Choice
        label="За комнату целиком"
        options={[
          {value: NONE, label: 'нет'},
          ...offered.map(room => ({value: roomKey(room)!, label: room})),
          {value: OTHER, label: 'другая'},
        ]}
        value={other === undefined ? (roomKey(chosen) ?? NONE) : OTHER}
        onChange={choose}
      />
      {other !== undefined && (
        <Field label="Комната" value={other} onChangeText={type} maxLength={NOTE_MAX} />
      )}
      {value && (
        <Muted>
          Работы этой комнаты входят в цену. Что сделано сверх неё, включите. Если входит и
          материал, уберите его.
        </Muted>
      )}
    </>
  );
}
