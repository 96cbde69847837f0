/*
 * Opens the receipt overlay with optional string params from the address and hands it the team's
 * object choices, so that the overlay gets them from outside.
 */
import {useLocalSearchParams} from 'expo-router';
import type {ReceiptParams} from '#/recognition/receipts/ReceiptOverlay';
import {ReceiptOverlay} from '#/recognition/receipts/ReceiptOverlay';
import {teamObjectChoices} from '#/team/member/routing/targets';

export default function ReceiptRoute() {
  return (
    <ReceiptOverlay
      {...useLocalSearchParams<Partial<Record<keyof ReceiptParams, string>>>()}
      crewChoices={teamObjectChoices}
    />
  );
}
