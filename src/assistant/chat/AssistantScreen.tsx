/*
 * Shows the conversation with the assistant and carries out what the user decides about its
 * proposals. Questions go to the conversation object by text or voice, and its items come back as
 * bubbles and proposal cards. A decision returns to the conversation, which may answer with
 * something to open: a form on another route, an offer of object prices, or a sheet where bulk
 * prices are checked before they are saved.
 */
import {router} from 'expo-router';
import {useState} from 'react';
import {StyleSheet, View} from 'react-native';
import {handoffRoute} from '#/assistant/handoffs/handoffs';
import {BulkConfirmSheet, bulkNote} from '#/assistant/prices/BulkConfirmSheet';
import type {BulkLine} from '#/assistant/prices/price-ops';
import type {AssistantProposal} from '#/assistant/proposals/proposal';
import {appDb} from '#/db/app-db';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import {requireAiConsent} from '#/server/identity/ai-consent';
import {attempt} from '#/ui/errors/show-error';
import {Button} from '#/ui/kit/Button';
import {usePalette} from '#/ui/theme';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {useObjectPriceOffer} from '#/widgets/prices/useObjectPriceOffer';
import {useOldPriceQuestion} from '#/widgets/prices/useOldPriceQuestion';
import {useVoiceInput} from '#/widgets/voice/useVoiceInput';
import {Bubble, ProgressBubble} from './Bubbles';
import {ChatList} from './ChatList';
import {Introduction} from './Introduction';
import {ProposalCard} from './ProposalCard';
import {QuestionRow} from './QuestionRow';
import {useConversation} from './useConversation';

/**
 * What the price sheet works on: the proposal's place in the conversation, the proposal itself,
 * and the lines as the user has edited them so far.
 */
type PriceCheck = {index: number; proposal: AssistantProposal<'set_prices'>; lines: BulkLine[]};

export function AssistantScreen() {
  const {bg} = usePalette();
  const [conversation, {items, progress}] = useConversation();
  const db = useWorkspaceDb();
  // This hook and the next each give a function that raises a question and an element that shows
  // it. Both elements have to stay in the tree below, or the question has nowhere to appear.
  const {offer, sheet: offerSheet} = useObjectPriceOffer(db);
  const {askTogether, sheet: oldPriceSheet} = useOldPriceQuestion(db);
  const [check, setCheck] = useState<PriceCheck | null>(null);
  // Typed and spoken questions share this check: ask runs it before sending, and the voice input
  // gets it as its condition for starting.
  const requireConsent = () => requireAiConsent(appDb);
  const voice = useVoiceInput(clip => conversation.askByVoice(clip), {mayStart: requireConsent});
  // The progress label doubles as the busy flag, so the bubble that shows it and the disabled
  // buttons go together.
  const isWaiting = progress !== '';

  const ask = (question: string) => {
    if (attempt(requireConsent)) void conversation.ask(question);
  };
  // Bulk prices pass through here twice. The first yes has no lines and opens the sheet with the
  // proposed changes; the second comes from savePrices with the lines the user has confirmed. When
  // nothing is to be opened, the decision ends here.
  const decide = (index: number, yes: boolean, lines?: BulkLine[]) => {
    const next = conversation.decide(index, yes, lines);
    if (next?.open === 'form') router.push(handoffRoute(next.handoff));
    if (next?.open === 'offer') offer(next.updates);
    if (next?.open === 'prices') {
      setCheck({index, proposal: next.proposal, lines: next.proposal.changes});
    }
  };
  const savePrices = ({index, proposal: {objectId}, lines}: PriceCheck) => {
    // Cleared before decide, which may set a check of its own; the other way round this would wipe
    // it.
    setCheck(null);
    // The object's prices have to be read before decide applies the new ones, because askTogether
    // needs the earlier list. Without an object the default price list is being changed, and there
    // is nothing to ask about.
    const before = objectId ? listObjectPrice(db, objectId) : [];
    decide(index, true, lines);
    if (objectId) askTogether(objectId, before);
  };
  // An item's index is its key and also the handle that decide and sendClipAgain receive, so items
  // must keep their places while they are shown or the sheet is open. Closing the sheet only
  // clears the check: it passes no decision to the conversation, so it doesn't count as declining.
  return (
    <View style={[styles.screen, {backgroundColor: bg}]}>
      <ChatList>
        {items.length === 0 && (
          <Introduction disabled={isWaiting || voice.recording || voice.busy} onAsk={ask} />
        )}
        {items.map((item, index) =>
          item.kind === 'proposal' ? (
            <ProposalCard
              key={index}
              item={item}
              disabled={isWaiting}
              onApply={() => decide(index, true)}
              onDecline={() => decide(index, false)}
            />
          ) : (
            <Bubble key={index} {...item}>
              {item.clip && (
                <Button
                  title="Отправить запись ещё раз"
                  icon="send"
                  kind="secondary"
                  disabled={isWaiting || voice.recording || voice.busy}
                  onPress={() => void conversation.sendClipAgain(index)}
                />
              )}
            </Bubble>
          ),
        )}
        {isWaiting && <ProgressBubble label={progress} />}
      </ChatList>
      {check && (
        <BulkConfirmSheet
          title={check.proposal.objectId ? `«${check.proposal.objectName}»` : 'прайс по умолчанию'}
          note={bulkNote(db, check.proposal.objectId)}
          lines={check.lines}
          onChange={lines => setCheck({...check, lines})}
          onSave={() => savePrices(check)}
          onClose={() => setCheck(null)}
        />
      )}
      {offerSheet}
      {oldPriceSheet}
      <QuestionRow conversation={conversation} voice={voice} isWaiting={isWaiting} onAsk={ask} />
    </View>
  );
}

const styles = StyleSheet.create({screen: {flex: 1}});
