import {useFocusEffect} from 'expo-router';
import {useCallback, useState} from 'react';
import {leave} from '#/ui/navigation/leave';
import type {Handoff, HandoffKind} from './handoffs';
import {peekHandoff} from './handoffs';

/** Ends a form's save: goes back to the chat, or shows that there was nothing left to book. */
export type CloseHandoff = (isBooked: boolean) => void;

/** The proposal of a form; null once the form comes to the front and another has booked it. */
export function useHandoff<Kind extends HandoffKind>(
  id: string,
  kind: Kind,
): [Handoff<Kind> | null, CloseHandoff] {
  const [handoff, setHandoff] = useState(() => peekHandoff(id, kind));
  useFocusEffect(useCallback(() => setHandoff(peekHandoff(id, kind)), [id, kind]));
  return [handoff, isBooked => (isBooked ? leave('/') : setHandoff(null))];
}
