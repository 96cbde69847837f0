/*
 * Checks how finger positions and single steps turn into reported steps, with a slider that
 * collects its reports in a list.
 */
import {expect, it} from 'vitest';
import {SliderDrag} from './slider-drag';

function slider(steps: number, index: number, width: number) {
  const reported: number[] = [];
  const drag = new SliderDrag(steps, index, step => reported.push(step));
  drag.measured(width);
  return {drag, reported};
}

// The track starts at 76 − 60 = 16. Position 60 of 700 over 7 gaps is 0.6, which rounds to step 1.
it('takes a tap to the nearest step', () => {
  const {drag, reported} = slider(8, 0, 700);
  drag.start(76, 60);
  expect(reported).toEqual([1]);
});

// The track starts at 20, so 40 is 0.4 of a gap and stays on 0, while 46 is 0.52 and crosses to 1.
// 500 and 600 both clamp to 2, reported once.
it('reports every crossing of a drag once and stays on the track', () => {
  const {drag, reported} = slider(3, 0, 100);
  drag.start(20, 0);
  for (const pageX of [40, 46, 50, 44, 46, 500, 600, -50]) drag.move(pageX);
  expect(reported).toEqual([1, 0, 1, 2, 0]);
});

it('reports nothing for a single step or a track not measured yet', () => {
  const single = slider(1, 0, 700);
  single.drag.start(500, 500);
  const unmeasured = slider(8, 3, 0);
  unmeasured.drag.start(500, 500);
  expect([...single.reported, ...unmeasured.reported]).toEqual([]);
});

// `given` moves the index without a report; the second `by` is already at the last step.
it('steps from the value its owner gave', () => {
  const {drag, reported} = slider(3, 0, 100);
  drag.given(1);
  drag.by(1);
  drag.by(1);
  expect(reported).toEqual([2]);
});
