/*
 * Scans the QR code of a receipt and turns it into a recognition job. The text is parsed first,
 * and a fiscal code is then queued. After that the screen hands over to the confirmation of a
 * finished job, offers a photo in place of a failed one, tells why the job waits, or gets ready
 * for another scan. These paths share `isHandled`, which is set as soon as a code is accepted and
 * has to be cleared before another one can be.
 */
import {useRef} from 'react';
import {seedDeps} from '#/db/app-db';
import type {FiscalQr} from '#/domain';
import {formatDate, formatRub, parseFiscalQr} from '#/domain';
import type {Job} from '#/ledger/jobs/jobs';
import {confirmationOf} from '#/recognition/jobs/confirmation-route';
import {tellWhyItWaits, useRecognition} from '#/recognition/jobs/useRecognition';
import {appAlert, currentDialog} from '#/ui/dialogs/app-alert';
import {useBusy} from '#/ui/hooks/useBusy';
import {Body, Muted} from '#/ui/kit/Text';
import {leave} from '#/ui/navigation/leave';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {QrScanner} from '#/widgets/qr/QrScanner';
import {enqueueCode} from './receipt-jobs';

/** `objectId` is where the material goes; the warehouse without one. */
export function ScanQrScreen({objectId}: {objectId?: string}) {
  const db = useWorkspaceDb();
  const {isInFront, recognise, handOver} = useRecognition();
  const [busy, run] = useBusy();
  // The camera reports the code again before the screen is drawn anew.
  const isHandled = useRef(false);
  const scanAgain = () => {
    isHandled.current = false;
  };

  const offerPhoto = ({id, error}: Job) =>
    appAlert('Чек из ФНС не получен', `${error ?? ''}\n\nМожно снять чек на фото.`, [
      {
        text: 'Снять фото',
        onPress: () =>
          handOver({pathname: '/receipt', params: {jobId: id, ...(objectId && {objectId})}}),
      },
      {text: 'Закрыть', style: 'cancel', onPress: () => isInFront() && leave('/')},
    ]);

  const fetchReceipt = async ({raw, docDate, total}: FiscalQr) => {
    // An empty `objectId` becomes null as well, which stands for the warehouse.
    const job = await recognise(enqueueCode(db, objectId || null, raw, seedDeps));
    if (job?.status === 'done') return handOver(confirmationOf(job));
    // Comes before the check for failure, so that no dialog about a failed job opens over another
    // screen.
    if (!job || !isInFront()) return scanAgain();
    if (job.status === 'failed') return offerPhoto(job);
    const receipt = `Чек от ${formatDate(docDate)} на ${formatRub(total)}`;
    tellWhyItWaits(job, {
      title: 'QR сохранён',
      offline: `${receipt} - получу из ФНС, когда появится связь.`,
    });
    leave('/');
  };

  const onScanned = (text: string) => {
    // Behind the dialog of a failure the same code is still in sight, and would fail again.
    if (isHandled.current || currentDialog()) return;
    // Set before parsing, so that a foreign QR raises one dialog too; its button clears the flag.
    isHandled.current = true;
    const code = parseFiscalQr(text);
    if (!code) {
      appAlert('Это не QR кассового чека', 'Наведите на QR-код внизу чека (рядом с итогом).', [
        {text: 'Ещё раз', onPress: scanAgain},
      ]);
      return;
    }
    run(() =>
      fetchReceipt(code).catch((error: unknown) => {
        // Without this the camera would ignore whatever it sees after an error.
        scanAgain();
        throw error;
      }),
    );
  };

  return (
    <QrScanner
      reason="Камера нужна, чтобы прочитать QR-код чека."
      paused={busy}
      onScanned={onScanned}
    >
      <Body bold>{busy ? 'Получаю чек из ФНС…' : 'Наведите на QR-код чека'}</Body>
      <Muted>Позиции и цены придут точные - из ФНС.</Muted>
    </QrScanner>
  );
}
