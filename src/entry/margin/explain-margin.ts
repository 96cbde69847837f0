/*
 * Shows the margin explanation, worded for a month or an object, in an alert.
 */
import {MARGIN_TITLE, marginExplanation} from '#/ledger/money/margin-texts';
import {appAlert} from '#/ui/dialogs/app-alert';

export function explainMargin(scope: 'month' | 'object'): void {
  appAlert(MARGIN_TITLE, marginExplanation(scope));
}
