/*
 * Supplies what applying a team member's requests needs, with attachments downloaded from the
 * server into a map in place of a disk. The owner's commands get a narrower set built on the same
 * functions, so both read one clock and save files alike.
 */
import type {ServiceDeps} from '#/db/deps';
import type {RazuApi} from '#/server/client/team/razu-api';
import {sha1Sync} from '#/sync/name-ids';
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
    newId: () => deps.newId(),
    sha1: bytes => Promise.resolve(sha1Sync(bytes)),
    async saveFile(fileId) {
      const uri = `file:///team/requests/${fileId}.jpg`;
      // Awaited before anything is stored, so a failed download leaves `files` untouched.
      const {bytes} = await api.downloadVerified(space, fileId);
      // Without a map the bytes are dropped, yet the uri is still returned.
      files?.set(uri, Uint8Array.from(bytes));
      return uri;
    },
  };
}

export function commandDepsInMemory(...phone: Parameters<typeof applyDepsInMemory>): CabinetDeps {
  const {now, sha1, saveFile} = applyDepsInMemory(...phone);
  // Milliseconds are parsed from the same `now`, so a test that moves the clock moves both.
  return {now, sha1, nowMs: () => Date.parse(now()), saveFile: id => saveFile(id, 'image/jpeg')};
}
