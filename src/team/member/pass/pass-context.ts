import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import type {FileRef} from '#/server/client/requests';
import type {DraftFile} from '#/team/member/drafts/draft-format';

/** What a crew member's pass takes from the phone. */
export interface PassContext {
  now: () => string;
  newId: () => string;
  /** Refuses a file that is gone, which no repeat would mend. */
  withFile: <T>(file: DraftFile, send: (ref: FileRef) => Promise<T>) => Promise<T>;
}

/** Gives a photo to `send` as the server takes it. */
export type WithPhoto = <T>(uri: string, send: (uri: string) => Promise<T>) => Promise<T>;

export function passContext(
  deps: ServiceDeps,
  hasFile: (uri: string) => boolean,
  withPhoto: WithPhoto = (uri, send) => send(uri),
): PassContext {
  return {
    now: () => deps.now(),
    newId: () => deps.newId(),
    async withFile({uri, name, mime}, send) {
      if (!hasFile(uri)) throw new DomainError('Файл не найден на телефоне');
      if (mime === 'application/pdf') return send({uri, name, type: mime});
      return withPhoto(uri, sent =>
        send({uri: sent, name, type: sent === uri ? mime : 'image/jpeg'}),
      );
    },
  };
}
