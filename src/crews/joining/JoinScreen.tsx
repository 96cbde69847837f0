import {parseInviteQr} from '#/team/crews/codes';
import {Screen} from '#/ui/kit/Screen';
import {MemberJoin} from './MemberJoin';

/** Where a join link or a scanned invitation leads. */
export function JoinScreen({code = ''}: {code?: string}) {
  return (
    <Screen>
      <MemberJoin key={code} initialCode={parseInviteQr(code) ?? ''} />
    </Screen>
  );
}
