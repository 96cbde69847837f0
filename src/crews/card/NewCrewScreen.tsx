/*
 * Collects a name, a colour and a set of objects, and makes an invite for a new crew out of them.
 * The form's state lives here, while the list of crews, the free slots and the sending come from
 * useOwnerTeam. When the invite is made, the way given by useWayToCrew puts the crew's card in
 * place of this form, so going back doesn't return to a filled one.
 */
import {useState} from 'react';
import {useOwnerTeam} from '#/crews/useOwnerTeam';
import {brigadeLetter} from '#/domain';
import {freeColor, MAX_BRIGADES} from '#/team/crews/crew-rows';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {Screen} from '#/ui/kit/Screen';
import {Muted, Title} from '#/ui/kit/Text';
import {useLossQuestion} from '#/widgets/forms/useLossQuestion';
import {ColorPicker} from './ColorPicker';
import {ObjectAccess} from './ObjectAccess';
import {useWayToCrew} from './useWayToCrew';

export function NewCrewScreen() {
  const team = useOwnerTeam();
  const [name, setName] = useState('');
  // Null until the owner chooses a colour or presses the create button.
  const [picked, setPicked] = useState<number | null>(null);
  const [selected, setSelected] = useState<string[]>([]);
  const openCrew = useWayToCrew();
  // A colour alone isn't worth a question; a name that isn't blank or one ticked object is.
  useLossQuestion(name.trim() !== '' || selected.length > 0);
  // Worked out at each render, so the suggested colour may still move when the rows arrive. A
  // picked index stops that; 0 is a valid one, hence ?? and not ||.
  const color = picked ?? freeColor(team.rows);

  const create = () => {
    // Held, since a repeat in another colour would be another invite.
    setPicked(color);
    // The colour is passed from this render, since setPicked takes effect only at the next one.
    void team.createInvite(name, selected, openCrew, color);
  };

  // The slots are trusted only after loading. While busy the form stays even if the slots fall to
  // 0, as they may when the invite being made takes the last one; otherwise it would give way to
  // the notice in the middle of its own work.
  if (team.loaded && team.slots === 0 && !team.busy) {
    return (
      <Screen>
        <Card>
          <Title>{`Уже ${MAX_BRIGADES} бригады`}</Title>
          <Muted>Чтобы добавить новую, отзовите одну из бригад или отмените приглашение.</Muted>
        </Card>
      </Screen>
    );
  }
  // The button wants a name that isn't blank and at least one object, the same lower limit as for
  // an invite issued anew on the crew's card.
  return (
    <Screen>
      <Card>
        <Title>Название</Title>
        <Field
          label="Как назвать бригаду"
          placeholder="например, Электрики"
          value={name}
          onChangeText={setName}
        />
        <Muted>Цвет бригады - им подкрашены её объекты на Главной и в списке.</Muted>
        <ColorPicker value={color} letter={brigadeLetter(name)} onChange={setPicked} />
      </Card>
      <Card>
        <Title>Доступ к объектам</Title>
        <Muted>
          Бригада увидит только отмеченные объекты: работы и материалы, без ваших денег и цен.
        </Muted>
        <ObjectAccess objects={team.objects} selected={selected} onChange={setSelected} />
      </Card>
      <Button
        title={team.busy ? 'Создаём...' : 'Создать и отправить код'}
        disabled={team.busy || selected.length === 0 || !name.trim()}
        onPress={create}
      />
      {team.ownerName === null && (
        <Muted>
          Работник увидит приглашение без вашего имени. Задайте «Имя для бригады» в «Ещё → Бригада».
        </Muted>
      )}
      <Muted>
        Код одноразовый, действует 72 часа. Бригада вводит его у себя: «Ещё → Бригада →
        Присоединиться к чужой бригаде».
      </Muted>
    </Screen>
  );
}
