import {vi} from 'vitest';
import type {DeskScreen} from '#/reports/session/task-runner';

/** A report's screen on which every write goes through and nobody answers. */
export function quietScreen(): DeskScreen {
  return {
    attempt: write => (write(), true),
    askToKeepEdits: vi.fn(),
    tellChanged: vi.fn(),
    closeLinks: vi.fn(),
    leave: vi.fn(),
    goBack: vi.fn(),
  };
}
