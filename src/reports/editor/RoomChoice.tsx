import {roomKey} from '#/domain';
import {Choice} from '#/ui/kit/Choice';
import {Muted} from '#/ui/kit/Text';

type RoomChoiceProps = {
  rooms: readonly string[];
  value: string | undefined;
  onChange: (room: string | null) => void;
};

const NONE = '';

/** The room of which an own line charges all work at once. */
export function RoomChoice({rooms, value, onChange}: RoomChoiceProps) {
  if (rooms.length === 0) return null;
  const options = rooms.map(room => ({value: roomKey(room)!, label: room}));
  return (
    <>
      <Choice
        label="За комнату целиком"
        options={[{value: NONE, label: 'нет'}, ...options]}
        value={roomKey(value) ?? NONE}
        onChange={key => onChange(rooms.find(room => roomKey(room) === key) ?? null)}
      />
      {value && <Muted>Работы и материал этой комнаты, убранные из отчётов, входят в цену.</Muted>}
    </>
  );
}
