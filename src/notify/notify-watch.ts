import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {messageOf} from '#/domain';
import {sha256Hex} from '#/domain/sha256';
import {SharedRun} from '#/domain/waiting/shared-run';
import {SingleFlight} from '#/domain/waiting/single-flight';
import {isEmptyPatch} from '#/notify/prefs/patch';
import {clearNotifyPrefs, readPending} from '#/notify/prefs/stored-prefs';
import {syncPrefs} from '#/notify/prefs/sync-prefs';
import type {Probe} from '#/notify/push/providers';
import {runPushSync} from '#/notify/push/push-sync';
import type {NotifyApi} from '#/server/client/notify-api';

export const PROBE_GAP_MS = 21_600_000;

type ProbeTrigger = 'start' | 'token' | 'session' | 'network' | 'foreground';

interface ProbeState {
  /** When a run was last completed. */
  lastRunMs: number | null;
  needsRetry: boolean;
}

export function shouldProbe(
  trigger: ProbeTrigger,
  {lastRunMs, needsRetry}: ProbeState,
  nowMs: number,
): boolean {
  if (trigger === 'network') return needsRetry;
  if (trigger !== 'foreground') return true;
  return needsRetry || lastRunMs === null || nowMs - lastRunMs >= PROBE_GAP_MS;
}

/** Gives the way to stop listening. */
type Listen = (listener: () => void) => () => void;

interface NotifyPhone {
  db: Database;
  deps: ServiceDeps;
  api: NotifyApi;
  /** Gives the auth stamp. */
  session: () => string;
  ensureNotifyChannels: () => Promise<unknown>;
  probeProviders: () => Promise<Probe[]>;
  onNewToken: Listen;
  onForeground: Listen;
  onOnline: Listen;
  onSettingsChange: Listen;
}

/** Keeps the server supplied with this phone's push tokens and with the choices made offline. */
export class NotifyWatch {
  private readonly state: ProbeState = {lastRunMs: null, needsRetry: false};
  private readonly flushing = new SharedRun<unknown>();
  private stamp = '';

  private readonly registration = new SingleFlight({
    // Caught here, so that the pass asked for meanwhile still follows.
    pass: () => this.registerOnce().catch((error: unknown) => this.noteFailure(error)),
    failed: error => this.noteFailure(error),
  });

  constructor(private readonly phone: NotifyPhone) {}

  /** Gives the way to stop. */
  start(): () => void {
    const {session, onNewToken, onForeground, onOnline, onSettingsChange} = this.phone;
    this.catchUp('start');
    this.stamp = session();
    const stops = [
      onNewToken(() => this.probe('token')),
      onForeground(() => this.catchUp('foreground')),
      onOnline(() => this.catchUp('network')),
      onSettingsChange(() => this.followSession()),
    ];
    return () => stops.forEach(stop => stop());
  }

  private catchUp(trigger: ProbeTrigger): void {
    this.probe(trigger);
    // What stays unsent is tried again the next time.
    this.flushing.join(() => this.flush()).catch(() => {});
  }

  private probe(trigger: ProbeTrigger): void {
    if (shouldProbe(trigger, this.state, this.nowMs())) void this.registration.run();
  }

  private async registerOnce(): Promise<void> {
    const {db, deps, api, session, ensureNotifyChannels, probeProviders} = this.phone;
    await ensureNotifyChannels();
    const options = {deps, hash: sha256Hex, session, nowMs: () => this.nowMs()};
    const {retry} = await runPushSync(db, api, await probeProviders(), options);
    this.state.needsRetry = retry;
    this.state.lastRunMs = this.nowMs();
  }

  private noteFailure(error: unknown): void {
    this.state.needsRetry = true;
    console.warn('push-токены:', messageOf(error));
  }

  private async flush(): Promise<void> {
    const {db, api, deps} = this.phone;
    if (!isEmptyPatch(readPending(db))) await syncPrefs(db, api, deps);
  }

  /** The watch's own writes change the settings too: only another stamp counts. */
  private followSession(): void {
    const {db, deps, session} = this.phone;
    const stamp = session();
    if (stamp === this.stamp) return;
    this.stamp = stamp;
    try {
      clearNotifyPrefs(db, deps);
    } catch {
      // They have another owner, and read as nothing anyway.
    }
    this.probe('session');
  }

  private nowMs(): number {
    return Date.parse(this.phone.deps.now());
  }
}
