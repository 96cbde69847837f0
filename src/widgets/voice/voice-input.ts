import type {RecorderReading, Recording} from '#/platform/recording';

export interface VoiceClip {
  uri: string;
  name: string;
  type: string;
}

/** The clip is deleted when the handler ends, unless it has called `keep`. */
export type ClipHandler = (clip: VoiceClip, keep: () => void) => unknown;

export interface VoiceOptions {
  /** Raises what would make the clip useless, before it is recorded. */
  mayStart?: () => void;
  /** What the user is told to do when the microphone is refused. */
  refusal?: string;
  /** The least time from the start to the tap that ends it, and the advice when it was less. */
  least?: {ms: number; hint: string};
  /** Takes what was said until the screen was left; without it, and if it was little, that is dropped. */
  onLeft?: ClipHandler;
}

interface Answer {
  text: string;
  onPress?: () => void;
}

export interface VoiceDevice {
  askForMicrophone(): Promise<boolean>;
  startRecording(): Promise<Recording>;
  keepFile(source: string, folder: string, extension: string): Promise<string>;
  deleteFile(uri: string | null): void;
  nowMs(): number;
  tell(title: string, message: string, answers?: readonly Answer[]): void;
  showError(error: unknown): void;
}

export type VoicePhase = 'idle' | 'recording' | 'busy';

/** What a meter reads. */
export type Recorder = Pick<Recording, 'read'>;

const REFUSAL = 'Разрешите микрофон в настройках телефона или напишите текстом.';

/** More than somebody would say again without a thought. */
const WORTH_KEEPING_MS = 3000;

/** What the recorder itself may lose on the way in and out of sight. */
const UNNOTICED_MS = 1500;

const speaking = new Set<VoiceInput>();
const afterSpeech: (() => void)[] = [];

/** For what opens by itself: a screen that comes over a recording ends it, and what was said is lost. */
export function whenNobodySpeaks(): Promise<void> {
  return new Promise(resolve => {
    if (speaking.size === 0) resolve();
    else afterSpeech.push(resolve);
  });
}

/** Records one clip at a time for a screen. */
export class VoiceInput implements Recorder {
  /** `missed` is how much of the time since the start isn't recorded, as far as the user knows. */
  private running: {recording: Recording; since: number; missed: number} | null = null;
  private isToggling = false;
  /** Counts the times the screen was left: a start from before is no longer wanted. */
  private visit = 0;

  constructor(
    private readonly device: VoiceDevice,
    private readonly onPhase: (phase: VoicePhase) => void,
  ) {}

  read(): RecorderReading {
    return this.running?.recording.read() ?? {ms: 0};
  }

  /** Starts, or stops and hands the clip over; does nothing while an earlier call is at work. */
  async toggle(
    onClip: ClipHandler,
    {mayStart, refusal = REFUSAL, least}: VoiceOptions = {},
  ): Promise<void> {
    if (this.isToggling) return;
    this.isToggling = true;
    try {
      if (!this.running) mayStart?.();
      await (this.running ? this.finish(onClip, least) : this.start(refusal));
    } catch (error) {
      this.device.showError(error);
    } finally {
      this.isToggling = false;
      this.onPhase(this.running ? 'recording' : 'idle');
    }
  }

  /** The screen is no longer in front. A clip that the user has finished still goes its way. */
  leave(onLeft?: ClipHandler): void {
    this.visit += 1;
    if (!this.running) return;
    const {recording} = this.running;
    const isKept = onLeft && recording.read().ms >= WORTH_KEEPING_MS;
    this.setRunning(null);
    this.onPhase('idle');
    if (isKept) this.take(recording, onLeft).catch(error => this.device.showError(error));
    else void this.drop(recording);
  }

  /** The app is in sight again: what was said meanwhile isn't in the recording. */
  comeBack(send: () => void): void {
    const {running, device} = this;
    if (!running) return;
    const missed = device.nowMs() - running.since - running.recording.read().ms;
    if (missed - running.missed < UNNOTICED_MS) return;
    running.missed = missed;
    device.tell(
      'Запись прерывалась',
      'Пока приложения не было на экране, ничего не записывалось. Сказанное до этого цело.',
      [
        {text: 'Продолжить запись'},
        {text: 'Закончить и отправить', onPress: () => this.running === running && send()},
      ],
    );
  }

  private async start(refusal: string): Promise<void> {
    const {device, visit} = this;
    const granted = await device.askForMicrophone();
    if (visit !== this.visit) return;
    if (!granted) return device.tell('Нет доступа к микрофону', refusal);
    const recording = await device.startRecording();
    if (visit !== this.visit) return this.drop(recording);
    this.setRunning({recording, since: device.nowMs(), missed: 0});
  }

  private setRunning(running: typeof this.running): void {
    this.running = running;
    if (running) speaking.add(this);
    else speaking.delete(this);
    if (speaking.size === 0) afterSpeech.splice(0).forEach(goOn => goOn());
  }

  private async finish(onClip: ClipHandler, least: VoiceOptions['least']): Promise<void> {
    const {device, visit} = this;
    const {recording, since} = this.running!;
    const isLongEnough = !least || device.nowMs() - since >= least.ms;
    this.setRunning(null);
    this.onPhase('busy');

    if (isLongEnough && (await this.take(recording, onClip))) return;
    if (!isLongEnough) await this.drop(recording);
    if (least && visit === this.visit) device.tell('Слишком коротко', least.hint);
  }

  /** Hands what was recorded over; false where there is nothing. */
  private async take(recording: Recording, onClip: ClipHandler): Promise<boolean> {
    const {device} = this;
    const own = await recording.stop();
    if (!own) return false;
    const uri = await device.keepFile(own, 'voice', 'm4a').finally(() => device.deleteFile(own));
    let isKept = false;
    try {
      await onClip({uri, name: 'command.m4a', type: 'audio/mp4'}, () => (isKept = true));
    } finally {
      if (!isKept) device.deleteFile(uri);
    }
    return true;
  }

  private async drop(recording: Recording): Promise<void> {
    this.device.deleteFile(await recording.stop().catch(() => null));
  }
}
