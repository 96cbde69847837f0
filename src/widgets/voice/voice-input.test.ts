/*
 * Runs `VoiceInput` against an imitation of the device, with a clock that the tests move by hand.
 * `screen` builds both and gathers every effect in `seen`: open microphones, files that exist,
 * clips handed over, dialogs and the last phase. Most tests end by comparing the whole of `seen`
 * with `AT_REST` plus what they expect, so a forgotten file or a microphone left on fails them as
 * well.
 */
import {expect, it} from 'vitest';
import type {ClipHandler, VoiceDevice, VoicePhase} from './voice-input';
import {VoiceInput} from './voice-input';

const LEAST = {least: {ms: 1000, hint: 'Подольше'}};

function screen(faults: Partial<VoiceDevice> = {}) {
  const seen = {
    microphones: 0,
    files: new Set<string>(),
    clips: [] as string[],
    dialogs: [] as string[],
    phase: 'idle' as VoicePhase,
  };
  // `hidden` is the part of the time that the recorder missed: `nowMs` runs on through it, while
  // `read` leaves it out.
  const clock = {ms: 0, hidden: 0};
  const made = (uri: string) => {
    seen.files.add(uri);
    return Promise.resolve(uri);
  };
  const stop = () => {
    // A count and not a flag, so that stopping a recording twice would show as -1.
    seen.microphones -= 1;
    return made('cache/own.m4a');
  };
  let answer: (() => void) | undefined;
  const input = new VoiceInput(
    {
      askForMicrophone: () => Promise.resolve(true),
      startRecording() {
        seen.microphones += 1;
        return Promise.resolve({read: () => ({ms: clock.ms - clock.hidden}), stop});
      },
      keepFile: (_source, folder, extension) => made(`${folder}/clip.${extension}`),
      deleteFile: uri => seen.files.delete(uri ?? ''),
      nowMs: () => clock.ms,
      tell: (title, message, answers = []) => {
        seen.dialogs.push(`${title}: ${message}`);
        // Keeps the action of the last answer, which in the dialog after an interruption is the
        // one that finishes and sends.
        answer = answers.at(-1)?.onPress;
      },
      showError: error => seen.dialogs.push(String(error)),
      ...faults,
    },
    phase => (seen.phase = phase),
  );
  const take: ClipHandler = ({uri}) => Promise.resolve(seen.clips.push(uri));
  return {input, seen, clock, take, answerLast: () => answer?.()};
}

const AT_REST = {microphones: 0, files: new Set(), clips: [], dialogs: [], phase: 'idle'};

it('hands one clip over, however often the button is hit, and leaves no file', async () => {
  const {input, seen, take} = screen();
  // The second call comes before the first has ended and returns at once. Without that guard both
  // would start a recording, and the count would be 2.
  await Promise.all([input.toggle(take), input.toggle(take)]);
  expect(seen).toMatchObject({microphones: 1, phase: 'recording'});

  await input.toggle(async (clip, keep) => {
    // A tap while the handler works is ignored as well. By then the recorder's own file is
    // deleted, and the copy is the one file left.
    await input.toggle(take);
    expect(seen).toMatchObject({microphones: 0, phase: 'busy', files: new Set([clip.uri])});
    await take(clip, keep);
  });
  expect(seen).toEqual({...AT_REST, clips: ['voice/clip.m4a']});
});

it.each([
  [false, []],
  [true, ['voice/clip.m4a']],
])('shows the failure of an owner; the clip stays if he kept it (%s)', async (keeps, files) => {
  const {input, seen, take} = screen();
  await input.toggle(take);
  await input.toggle((_clip, keep) => {
    // The flag is set before the failure, and the cleanup looks at the flag alone, so the file
    // outlives the rejected promise.
    if (keeps) keep();
    return Promise.reject(new Error('сбой'));
  });
  expect(seen).toEqual({...AT_REST, files: new Set(files), dialogs: ['Error: сбой']});
});

it.each([
  [999, {dialogs: ['Слишком коротко: Подольше']}],
  [1000, {clips: ['voice/clip.m4a']}],
])('measures the least length from the start to the tap: %i ms', async (ms, outcome) => {
  const {input, seen, clock, take} = screen();
  await input.toggle(take, LEAST);
  clock.ms = ms;
  const stopped = input.toggle(take, LEAST);
  // The clock moves after the tap but before the stop has ended. Were the length measured later,
  // 999 ms would count as 1499 and pass.
  clock.ms += 500;
  await stopped;
  expect(seen).toEqual({...AT_REST, ...outcome});
});

it("tells a refusal in the owner's words", async () => {
  const {input, seen, take} = screen({askForMicrophone: () => Promise.resolve(false)});
  await input.toggle(take, {refusal: 'Разрешите'});
  expect(seen).toEqual({...AT_REST, dialogs: ['Нет доступа к микрофону: Разрешите']});
});

it("deletes the recorder's own file when it can't be copied", async () => {
  // `stop` has already made the cache file when the copy fails, so an empty `files` shows that it
  // was deleted on the way out.
  const {input, seen, take} = screen({keepFile: () => Promise.reject(new Error('нет места'))});
  await input.toggle(take);
  await input.toggle(take);
  expect(seen).toEqual({...AT_REST, dialogs: ['Error: нет места']});
});

it.each([
  ['the permission is asked', 0],
  ['the recorder starts', 1],
  ['it records', 10],
])('leaves the microphone off when the screen goes while %s', async (_when, steps) => {
  const {input, seen, take} = screen();
  const started = input.toggle(take);
  // Each step lets the waiting promises go one turn further. After 0 the permission is still
  // awaited, after 1 the start of the recorder is, and after 10 the recording runs and `leave`
  // itself has to stop it.
  for (let step = 0; step < steps; step++) await Promise.resolve();
  input.leave();
  await started;
  // `leave` doesn't wait for the recorder to stop, so the result is polled for.
  await expect.poll(() => seen).toEqual(AT_REST);
});

it('still hands over a clip that was finished before the screen went', async () => {
  const {input, seen, take} = screen();
  await input.toggle(take);
  const stopped = input.toggle(take);
  // The second tap has already taken the recording out of `running`, so `leave` finds nothing to
  // drop.
  input.leave();
  await stopped;
  expect(seen).toEqual({...AT_REST, clips: ['voice/clip.m4a']});
});

it.each([
  [2999, {}],
  [3000, {clips: ['voice/clip.m4a']}],
])('gives what was said when the screen went, unless it was little: %i ms', async (ms, outcome) => {
  const {input, seen, clock, take} = screen();
  await input.toggle(take);
  clock.ms = ms;
  input.leave(take);
  await expect.poll(() => seen).toEqual({...AT_REST, ...outcome});
});

it('says once what was not recorded out of sight, and sends the rest if it still runs', async () => {
  const {input, seen, clock, take, answerLast} = screen();
  const comeBack = () => input.comeBack(() => void input.toggle(take));
  comeBack();
  await input.toggle(take);
  clock.ms = 5000;
  comeBack();
  expect(seen.dialogs).toEqual([]);
  // Of 60 s on the clock 10 s were recorded, so 50 s are missing. The second `comeBack` finds the
  // same 50 s, already told, and stays silent.
  Object.assign(clock, {ms: 60_000, hidden: 50_000});
  comeBack();
  comeBack();
  expect(seen.dialogs).toEqual([expect.stringMatching(/^Запись прерывалась/)]);
  answerLast();
  await expect.poll(() => seen.clips).toHaveLength(1);
  // The old dialog's answer is pressed again after its recording has ended. It must not start a
  // new one, which the count of microphones would show.
  answerLast();
  expect(seen).toMatchObject({microphones: 0, phase: 'idle'});
});
