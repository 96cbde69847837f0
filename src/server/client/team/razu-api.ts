/*
 * Builds the owner's calls on team spaces: listing and creating them, exchanging record changes,
 * and moving files both ways. JSON replies are parsed against a schema by `teamCalls`, while a
 * download takes its bytes and one header straight from `pipeline.authed`. Ids that go into a path
 * pass through `idPath`, so a malformed one fails before a request is made.
 */
import {parsed} from '#/server/client/replies';
import type {FileRef} from '#/server/client/requests';
import {GET} from '#/server/client/requests';
import {Sha256, Space, SpaceStatus, StoredFile} from '#/server/formats/team/spaces';
import type {PushBatch} from '#/server/formats/team-records';
import {PullResult, PushResult} from '#/server/formats/team-records';
import type {TeamPipeline} from './team-call';
import {FILE_TIMEOUT_MS, idPath, teamCalls, withQuery} from './team-call';

/**
 * How many changes one `pull` asks for: from the start the query is `after=0&limit=200`.
 */
const PAGE_SIZE = 200;

/** The owner's team space: its records and the files that they name. */
export function createRazuApi(pipeline: TeamPipeline) {
  const {call, list, putFile} = teamCalls(pipeline);
  return {
    status: () => call(SpaceStatus, '/razu/status'),
    spaces: () => list('spaces', Space, '/razu/spaces'),
    createSpace: (id: string, name: string) => call(Space, '/razu/spaces', 'POST', {id, name}),

    pull: async (space: string, after: number) => {
      const path = idPath`/razu/spaces/${space}/changes`;
      // Zero is valid and asks from the beginning; -1, 1.5 and 2 ** 53 are refused here, before
      // anything is sent.
      if (!Number.isSafeInteger(after) || after < 0) throw new Error('Некорректный курсор');
      return call(PullResult, withQuery(path, {after, limit: PAGE_SIZE}));
    },

    push: async (space: string, batch: PushBatch) =>
      call(PushResult, idPath`/razu/spaces/${space}/changes`, 'POST', batch),

    upload: async (space: string, fileId: string, file: FileRef) =>
      putFile(StoredFile, idPath`/razu/spaces/${space}/files/${fileId}`, file),

    /** With the digest that the server declares: the caller compares it with that of the bytes. */
    downloadVerified: async (space: string, fileId: string) => {
      const path = idPath`/razu/spaces/${space}/files/${fileId}`;
      const reply = await pipeline.authed(path, GET, FILE_TIMEOUT_MS);
      const bytes = await reply.bytes();
      // A missing header gives null, which the schema refuses, so bytes are not returned without a
      // digest. One in capital letters is refused too.
      return {bytes, sha256: parsed(Sha256, reply.headers.get('X-Content-SHA256'))};
    },
  };
}

export type RazuApi = ReturnType<typeof createRazuApi>;
