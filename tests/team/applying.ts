import type {ServiceDeps} from '#/db/deps';
import type {RazuApi} from '#/server/client/team/razu-api';
import type {ApplyContext} from '#/team/owner/apply/application';
import type {CabinetDeps} from '#/team/owner/commands/runner';
import type {Contents} from '../server/phone';

/** Attachments come from the server and land among the phone's `files`. */
export function applyDepsInMemory(
  deps: ServiceDeps,
  files: Contents['files'] | undefined,
  api: Pick<RazuApi, 'downloadVerified'>,
  space: string,
): ApplyContext {
  return {
    now: () => deps.now(),
    async saveFile(fileId) {
      const uri = `file:///team/requests/${fileId}.jpg`;
      const {bytes} = await api.downloadVerified(space, fileId);
      files?.set(uri, Uint8Array.from(bytes));
      return uri;
    },
  };
}

export function commandDepsInMemory(...phone: Parameters<typeof applyDepsInMemory>): CabinetDeps {
  const {now, saveFile} = applyDepsInMemory(...phone);
  return {now, nowMs: () => Date.parse(now()), saveFile: id => saveFile(id, 'image/jpeg')};
}
