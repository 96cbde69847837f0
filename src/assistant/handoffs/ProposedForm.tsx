import {useFocusEffect} from 'expo-router';
import type {ComponentType} from 'react';
import {useCallback, useState} from 'react';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {leave} from '#/ui/navigation/leave';
import type {Handoff, HandoffKind} from './handoffs';
import {peekHandoff} from './handoffs';

export type ProposalProps<Kind extends HandoffKind> = {
  handoff: Handoff<Kind>;
  /** Ends the form's save: goes back to the chat, or shows that there was nothing left to book. */
  close: (isBooked: boolean) => void;
};

type ProposedFormProps<Kind extends HandoffKind> = {
  id: string;
  kind: Kind;
  form: ComponentType<ProposalProps<Kind>>;
  /** What has become of it, if it isn't there any more. */
  done: string;
};

/** What the assistant proposes, to be checked and booked, until another form has booked it. */
export function ProposedForm<Kind extends HandoffKind>(props: ProposedFormProps<Kind>) {
  const {id, kind, form: Form, done} = props;
  const [handoff, setHandoff] = useState(() => peekHandoff(id, kind));
  useFocusEffect(useCallback(() => setHandoff(peekHandoff(id, kind)), [id, kind]));
  return handoff ? (
    <Form handoff={handoff} close={isBooked => (isBooked ? leave('/') : setHandoff(null))} />
  ) : (
    <EmptyScreen
      title="Предложение устарело"
      hint={`${done} или приложение перезапускалось - попросите ассистента ещё раз.`}
    />
  );
}
