import type {Href} from 'expo-router';
import {router} from 'expo-router';
import {putHandoff} from '#/assistant/handoffs/handoffs';
import * as backups from '#/backup/backups';
import * as cloud from '#/backup/cloud/cloud-backup';
import {appDb, expoDb, seedDeps} from '#/db/app-db';
import {onTableChange, openConnection} from '#/db/connection';
import {readUnsavedInput} from '#/db/unsaved-input';
import {addBuyItem} from '#/ledger/buying/buy-list';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {enqueueJob} from '#/ledger/jobs/jobs';
import {createCashOp} from '#/ledger/money/cash';
import {createObject} from '#/ledger/objects/objects';
import {createOutput} from '#/ledger/output/outputs';
import {upsertNorm} from '#/ledger/prices/norms';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import {createWorkType} from '#/ledger/prices/work-types';
import {createMaterial} from '#/ledger/stock/materials';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {handInBuildCode} from '#/platform/build-code.web';
import * as files from '#/platform/files.web';
import {tapNotification} from '#/platform/notification-taps.web';
import {shareIn} from '#/platform/share-in.web';
import {sharePdf} from '#/reports/documents/report-pdf';
import {keloClient} from '#/server/clients';
import {ensureDataId, rememberSignIn} from '#/server/identity/account-store';
import {giveAiConsent} from '#/server/identity/ai-consent';
import {runQueue} from '#/server/queue/queue-runner';
import {redirectSystemPath} from '#/shell/routes/outside-links';
import {showKit} from '../kit/show';

/** Does what the router does on a phone with a link that the system hands over. */
function openLink(link: string): void {
  const path = redirectSystemPath({path: link, initial: false});
  if (path !== null) router.navigate(path as Href);
}

/** With addresses as the browser shows them, where the app names routes. */
type Navigation = Record<'push' | 'dismissTo', (address: string) => void> & {back(): void};

/** What walks may reach of the running app, as `app` in its page. Only builds made for walks carry it. */
const app = {
  appDb,
  backups,
  cloud,
  expoDb,
  files,
  identity: {ensureDataId, giveAiConsent, rememberSignIn},
  keloClient,
  ledger: {
    addBuyItem,
    createCashOp,
    createManualPurchase,
    createManualWriteoff,
    createMaterial,
    createObject,
    createOutput,
    createWorkType,
    enqueueJob,
    listObjectPrice,
    upsertNorm,
  },
  onTableChange,
  openConnection,
  openLink,
  putHandoff,
  readUnsavedInput,
  router: router as Navigation,
  runQueue,
  seedDeps,
  shareIn,
  sharePdf,
  showKit,
  tapNotification,
};

declare global {
  var app: App;
  /** Set before the page loads, it makes the app an installed build. */
  var installedBuild: number | undefined;
}
type App = typeof app;

globalThis.app = app;
handInBuildCode(globalThis.installedBuild ?? null);
