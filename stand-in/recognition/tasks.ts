import {existsSync, readFileSync} from 'node:fs';
import path from 'node:path';
import {ContentManifestSchema} from '#/content/bundle-format';
import {parseLlmTasks} from '#/content/llm-tasks';
import {bundledManifest} from '#/content/shipped';

export interface Task {
  prompt: string;
  speechName?: string;
}

/** Read from the disk, so that none of it gets into the app's script. */
const BUNDLE = path.join(__dirname, '../../src/content/bundle');

const TASKS = readTasks();

/** Raises for a task that the file doesn't name. Routes ask while they are made, so the server doesn't start. */
export function taskNamed(name: string): Task {
  const task = TASKS.get(name);
  if (!task) throw new Error(`The tasks of the content bundle lack ${name}.`);
  return task;
}

function readTasks(): Map<string, Task> {
  const file = path.join(BUNDLE, ContentManifestSchema.required().parse(bundledManifest).llm_tasks);
  const beside = (name: string) => path.join(path.dirname(file), name);
  const config: unknown = JSON.parse(readFileSync(file, 'utf8'));
  const {tasks} = parseLlmTasks(config, name => existsSync(beside(name)));
  return new Map(
    Object.entries(tasks).map(([name, {prompt, stt_model}]) => [
      name,
      {prompt: readFileSync(beside(prompt), 'utf8').trim(), speechName: stt_model},
    ]),
  );
}
