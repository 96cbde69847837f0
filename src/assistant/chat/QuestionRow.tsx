/*
 * The bottom row of the chat, where a question is typed or spoken. The typed text lives in the
 * conversation: this row subscribes to it, sends edits back through conversation.type and passes
 * the text to onAsk on send. Voice state comes from the parent, and while it is active the meter
 * takes the place of the input. One button stands at the right, which is send when there is text
 * to send and the microphone otherwise.
 */
import {useSyncExternalStore} from 'react';
import {StyleSheet, View} from 'react-native';
import {useSafeAreaInsets} from 'react-native-safe-area-context';
import {useKeyboardPad} from '#/ui/hooks/useKeyboardPad';
import {IconButton} from '#/ui/kit/IconButton';
import {Input} from '#/ui/kit/Input';
import {fs, radius, spacing, TAP_MIN, usePalette} from '#/ui/theme';
import {MicButton} from '#/widgets/voice/MicButton';
import type {useVoiceInput} from '#/widgets/voice/useVoiceInput';
import {VoiceMeter} from '#/widgets/voice/VoiceMeter';
import type {Conversation} from './conversation';

/**
 * Lower than the 2900 characters at which userMessage cuts a question, so a question within this
 * limit reaches the model whole.
 */
const MOST_TYPED_CHARS = 2000;

type QuestionRowProps = {
  conversation: Conversation;
  onAsk: (question: string) => void;
  voice: ReturnType<typeof useVoiceInput>;
  /** The assistant is still busy with the last question. */
  isWaiting: boolean;
};

/** Follows the typed text itself, so that a keystroke doesn't draw the whole conversation again. */
export function QuestionRow({conversation, onAsk, voice, isWaiting}: QuestionRowProps) {
  // Both methods are handed over without their object, so they must work when called detached from
  // the conversation.
  const text = useSyncExternalStore(conversation.subscribe, conversation.typed);
  const {bronze, onBronze, line} = usePalette();
  const {bottom} = useSafeAreaInsets();
  const keyboard = useKeyboardPad();
  const {recorder, recording, busy} = voice;
  // Covers the recording and the work on it afterwards, so the input stays hidden until both are
  // over.
  const isSpoken = recording || busy;
  // An open keyboard's padding replaces the safe-area inset instead of adding to it. The
  // microphone is disabled while an answer is awaited, except during a recording, which must still
  // be possible to stop.
  return (
    <View
      style={[styles.row, {borderColor: line, paddingBottom: (keyboard || bottom) + spacing.sm}]}
    >
      <View style={styles.question}>
        {isSpoken ? (
          <VoiceMeter recorder={recorder} recording={recording} busy={busy} />
        ) : (
          <Input
            multiline
            aria-label="Вопрос"
            placeholder="Вопрос - текстом или голосом"
            maxLength={MOST_TYPED_CHARS}
            value={text}
            onChangeText={conversation.type}
            style={{minHeight: TAP_MIN, maxHeight: fs(130)}}
          />
        )}
      </View>
      {text.trim() && !isSpoken ? (
        <IconButton
          icon="send"
          label="Отправить"
          color={onBronze}
          disabled={isWaiting}
          onPress={() => onAsk(text)}
          style={[styles.send, {backgroundColor: bronze}]}
        />
      ) : (
        <MicButton
          recorder={recorder}
          recording={recording}
          busy={false}
          size={TAP_MIN}
          iconSize={22}
          disabled={(isWaiting || busy) && !recording}
          accessibilityLabel={recording ? 'Остановить запись и спросить' : 'Спросить голосом'}
          onPress={voice.toggle}
        />
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  row: {
    flexDirection: 'row',
    alignItems: 'flex-end',
    gap: spacing.sm,
    paddingTop: spacing.sm,
    paddingHorizontal: spacing.md,
    borderTopWidth: StyleSheet.hairlineWidth,
  },
  question: {flex: 1, minHeight: TAP_MIN, justifyContent: 'center', overflow: 'hidden'},
  send: {borderRadius: radius.pill},
});
