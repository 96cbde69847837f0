import {useFocusEffect} from 'expo-router';
import {useSyncExternalStore} from 'react';
import {appDb, seedDeps} from '#/db/app-db';
import {whenIdle} from '#/platform/idle';
import {keloClient} from '#/server/clients';
import type {Chat} from './conversation';
import {Conversation} from './conversation';

const LONGEST_WAIT_MS = 200;

const conversation = new Conversation({
  db: appDb,
  client: keloClient,
  deps: seedDeps,
  drawn: () => new Promise(resolve => whenIdle(resolve, LONGEST_WAIT_MS)),
});

/** The app's one conversation, and what it shows now. */
export function useConversation(): [Conversation, Chat] {
  useFocusEffect(conversation.focused);
  return [conversation, useSyncExternalStore(conversation.subscribe, conversation.snapshot)];
}
