/*
 * Turns a typed or spoken description of someone's work into picked trades. Both inputs end in the
 * same send, which offers the server the available presets, reduces its answer to known keys, and
 * passes these up together with a message for the user. The outer component holds the text and the
 * message, the inner card the microphone, the busy state and a request waiting for consent to AI
 * use.
 */
import {useFocusEffect} from 'expo-router';
import {useCallback, useRef, useState} from 'react';
import type {Preset} from '#/content/preset-format';
import {appDb} from '#/db/app-db';
import {useOnline} from '#/platform/network';
import type {TypedOrSpoken} from '#/server/client/model-calls';
import {keloClient} from '#/server/clients';
import {hasAiConsent, requireAiConsent} from '#/server/identity/ai-consent';
import {useBusy} from '#/ui/hooks/useBusy';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {Muted} from '#/ui/kit/Text';
import {useVoiceInput} from '#/widgets/voice/useVoiceInput';
import {VoiceMeter} from '#/widgets/voice/VoiceMeter';
import {understoodTrades} from './understood-trades';

type SpecialtyByWordsProps = {presets: readonly Preset[]; onPicked: (keys: string[]) => void};

/** The user says what he does, and the server picks the trades. */
export function SpecialtyByWords({presets, onPicked}: SpecialtyByWordsProps) {
  const online = useOnline();
  const [text, setText] = useState('');
  const [message, setMessage] = useState('');
  // Keys go up before the message is shown. If the call fails, neither changes: picks and the
  // former message stay, and the error passes to whoever ran send.
  const send = async (words: TypedOrSpoken) => {
    // Only what describes a trade is sent, not the contents of the preset.
    const offered = presets.map(({key, title, description}) => ({key, title, description}));
    const answer = await keloClient().specialty(words, {presets: offered});
    const understood = understoodTrades(answer, presets);
    onPicked(understood.keys);
    setMessage(understood.message);
  };
  if (!online || presets.length === 0) return null;
  return <WordsCard text={text} onType={setText} message={message} send={send} />;
}

/**
 * Text and message belong to the parent, which stays mounted while the card is gone, so typed
 * words are still there when the network returns.
 */
type WordsCardProps = {
  text: string;
  onType: (text: string) => void;
  message: string;
  send: (words: TypedOrSpoken) => Promise<void>;
};

/** Holds the microphone, which must go off when the card goes with the network. */
function WordsCard({text, onType, message, send}: WordsCardProps) {
  const [sending, run] = useBusy();
  const {toggle, ...voice} = useVoiceInput(audio => send({audio}), {
    mayStart: () => requireAiConsent(appDb),
  });
  // Typing and speaking share one busy state, so neither can start while the other is under way.
  // The voice button stays enabled during a recording, as it is also what ends it.
  const busy = sending || voice.busy;
  const typed = text.trim();
  // A ref and not state: setting it needs no render, and the focus effect, whose callback is never
  // renewed, still reads the current value.
  const afterConsent = useRef<(() => void) | null>(null);
  const mark = () => {
    // Without consent the press is remembered, to be repeated on return to this screen. The repeat
    // runs this line again with consent given and clears the ref, so it happens once.
    afterConsent.current = hasAiConsent(appDb) ? null : mark;
    run(() => send({text: typed}));
  };
  useFocusEffect(
    useCallback(() => {
      // If the user comes back without having consented, nothing is sent and the press stays
      // remembered.
      if (hasAiConsent(appDb)) afterConsent.current?.();
    }, []),
  );
  return (
    <Card>
      <Muted>Расскажите своими словами - «электрик, ещё камеры ставлю» - я отмечу нужное.</Muted>
      <Button
        title={voice.recording ? 'Готово' : 'Сказать'}
        icon={voice.recording ? 'square' : 'mic'}
        kind={voice.recording ? 'danger' : 'secondary'}
        disabled={busy && !voice.recording}
        onPress={toggle}
      />
      <Field
        label="или напишите"
        placeholder="сантехник, отопление"
        value={text}
        onChangeText={onType}
      />
      {typed !== '' && <Button title="Отметить" kind="secondary" disabled={busy} onPress={mark} />}
      <VoiceMeter {...voice} busy={busy} />
      {message !== '' && <Muted>{message}</Muted>}
    </Card>
  );
}
