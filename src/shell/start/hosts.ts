import type {ComponentType} from 'react';
import {SourceAskWatcher} from '#/account/source/SourceAskWatcher';
import {NotifyHost} from '#/notify/NotifyHost';
import {NotificationTaps} from '#/shell/routes/NotificationTaps';
import {ShareIntentWatcher} from '#/shell/share/ShareIntentWatcher';
import {DialogHost} from '#/ui/dialogs/DialogHost';
import {UndoBar} from '#/ui/undo/UndoBar';
import {RequiredUpdateHost} from '#/update/RequiredUpdateModal';
import {OtaToast} from '#/update/script/OtaToast';
import {EndedAppHost} from './EndedAppHost';
import {PortalLoginHost} from './PortalLoginHost';

/** What lives beside the screens as long as the app; a later one lies over those before it. */
export const hosts: readonly ComponentType[] = [
  UndoBar,
  ShareIntentWatcher,
  EndedAppHost,
  NotifyHost,
  NotificationTaps,
  SourceAskWatcher,
  PortalLoginHost,
  OtaToast,
  DialogHost,
  RequiredUpdateHost,
];
