import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import type {FileRef} from '#/server/client/requests';
import type {DraftFile} from '#/team/member/drafts/draft-format';

/** What a crew member's pass takes from the phone. */
export interface PassContext {
  now: () => string;
  newId: () => string;
  /** Refuses a file that is gone, which no repeat would mend. */
  fileRef: (file: DraftFile) => FileRef;
}

export function passContext(deps: ServiceDeps, hasFile: (uri: string) => boolean): PassContext {
  return {
    now: () => deps.now(),
    newId: () => deps.newId(),
    fileRef({uri, name, mime}) {
      if (!hasFile(uri)) throw new DomainError('Файл не найден на телефоне');
      return {uri, name, type: mime};
    },
  };
}
