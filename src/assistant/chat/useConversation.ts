import {useFocusEffect} from 'expo-router';
import {useSyncExternalStore} from 'react';
import {appDb, seedDeps} from '#/db/app-db';
import {Listeners} from '#/domain/waiting/listeners';
import {cache, copyFile, fileIn} from '#/platform/files';
import {whenIdle} from '#/platform/idle';
import {deleteFile} from '#/platform/kept-files';
import {keloClient} from '#/server/clients';
import type {Chat} from './conversation';
import {Conversation} from './conversation';

const LONGEST_WAIT_MS = 200;

const begin = () =>
  new Conversation({
    db: appDb,
    client: keloClient,
    deps: seedDeps,
    async keepClip(clip) {
      const uri = fileIn(cache, 'questions', `${seedDeps.newId()}.m4a`);
      await copyFile(clip.uri, uri);
      return {...clip, uri};
    },
    deleteFile,
    drawn: () => new Promise(resolve => whenIdle(resolve, LONGEST_WAIT_MS)),
  });

let conversation = begin();
const screens = new Listeners();

/**
 * For books that were replaced: they may lack what the talk calls recorded. An answer that is still on
 * its way joins the old talk, which nobody sees.
 */
export function forgetConversation(): void {
  conversation = begin();
  screens.tell();
}

/** The app's one conversation, and what it shows now. */
export function useConversation(): [Conversation, Chat] {
  const current = useSyncExternalStore(screens.add, () => conversation);
  useFocusEffect(current.focused);
  return [current, useSyncExternalStore(current.subscribe, current.snapshot)];
}
