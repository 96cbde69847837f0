/*
 * Describes an optional native module and looks it up by name; the result is null in a build
 * without it, so callers check before they call. Its three asynchronous methods can answer with a
 * `Refused` record, told apart by `ok`.
 */
import {requireOptionalNativeModule} from 'expo';

export type Refused = {ok: false; error: string};

export type CheckRecord =
  | Refused
  | {
      ok: true;
      availability: number;
      versionName: string;
      versionCode: number;
      installStatus: number;
      immediateAllowed: boolean;
    };

export type InstallState = {status: number; bytesDownloaded: number; totalBytes: number};

export interface RuStoreUpdateModule {
  channel(): string;
  checkUpdate(): Promise<CheckRecord>;
  startUpdate(immediate: boolean): Promise<Refused | {ok: true; resultCode: number}>;
  completeUpdate(): Promise<Refused | {ok: true}>;
  addListener(event: 'onInstallState', listener: (state: InstallState) => void): {remove(): void};
}

/** Only the store's build has it. */
export const ruStoreUpdateModule =
  requireOptionalNativeModule<RuStoreUpdateModule>('RuStoreUpdate');
