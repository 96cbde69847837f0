import {Refusal} from '../../stand-in/frame/refusal';
import type {Answer, Model, Question, ToolCall} from '../../stand-in/model/model';

/** Says what a test has told it to, in that order, and nothing else. */
export class ScriptedModel implements Model {
  readonly calls: Question[] = [];
  /** The tasks that were asked without a script; the test fails for them at its end. */
  readonly unscripted: string[] = [];
  private readonly scripts: {task: string; answer: Answer}[] = [];

  /** One answer for each of the next calls: a text as it is, all else as JSON. */
  script(task: string, ...answers: (string | object)[]): void {
    for (const answer of answers) {
      const text = typeof answer === 'string' ? answer : JSON.stringify(answer);
      this.scripts.push({task, answer: {text, toolCalls: []}});
    }
  }

  scriptToolCalls(task: string, toolCalls: ToolCall[], text = ''): void {
    this.scripts.push({task, answer: {text, toolCalls}});
  }

  ask(question: Question): Promise<Answer> {
    this.calls.push(question);
    const index = this.scripts.findIndex(({task}) => task === question.task);
    if (index >= 0) return Promise.resolve(this.scripts.splice(index, 1)[0]!.answer);
    this.unscripted.push(question.task);
    return Promise.reject(new Refusal(502, `Нет сценария для задачи ${question.task}.`));
  }
}
