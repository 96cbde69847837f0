/*
 * Shows the developer's registration and contact details from one constant, with a button that
 * opens a mailto link built from the same email as the row above it. It has no props and no state.
 */
import {DEVELOPER} from '#/domain/maker';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Row} from '#/ui/kit/Row';
import {Muted, Title} from '#/ui/kit/Text';
import {openPage} from '#/ui/navigation/open-page';

export function DeveloperCard() {
  const {name, ogrnip, inn, address, email, phone} = DEVELOPER;
  return (
    <Card>
      <Title>Разработчик</Title>
      <Muted>{name}</Muted>
      <Row label="ОГРНИП" value={ogrnip} />
      <Row label="ИНН" value={inn} />
      <Muted>{`Адрес: ${address}`}</Muted>
      <Row label="Почта" value={email} />
      <Row label="Телефон" value={phone} />
      <Button
        title="Написать на почту"
        kind="secondary"
        onPress={() => openPage(`mailto:${email}`)}
      />
    </Card>
  );
}
