/*
 * Checks the arithmetic of fitting, zooming and moving an image with plain numbers, without
 * drawing anything.
 */
import {describe, expect, it, test} from 'vitest';
import {
  decoding,
  DOUBLE_TAP_ZOOM,
  IDENTITY,
  MAX_ZOOM,
  clampView,
  fitSize,
  isZoomed,
  panBy,
  zoomAt,
} from './zoom';

const box = {width: 400, height: 600};

// The smaller of the two ratios wins: for the wide photo min(400 / 4000, 600 / 2000) = 0.1, hence
// 400 by 200. A missing or zero size gives the box itself.
test.each([
  ['a wide photo', {width: 4000, height: 2000}, {width: 400, height: 200}],
  ['a small photo', {width: 40, height: 60}, {width: 400, height: 600}],
  ['an unknown size', null, box],
  ['a broken size', {width: 0, height: 60}, box],
])('%s fills its box in one direction', (_, natural, fit) => {
  expect(fitSize(natural, box)).toEqual(fit);
});

describe('zooming', () => {
  it('keeps the point under the fingers in its place', () => {
    const fit = {width: 400, height: 600};
    // The focus is 50 left of the centre and 50 below it, so x = -50 + 50 * 2 = 50 and y = 50 - 50
    // * 2 = -50.
    const view = zoomAt(IDENTITY, 2, 150, 350, fit, box);
    // The point 50 left of the centre and 50 under it is now drawn twice as far from the image's centre.
    expect(view).toEqual({scale: 2, x: 50, y: -50});
    expect(view.x + view.scale * -50).toBe(-50);
  });

  it('stays between the whole image and the greatest zoom', () => {
    // 1.5 * 0.1 is raised to scale 1, where nothing overhangs the box, so the old offset of 90
    // goes too.
    expect(zoomAt({scale: 1.5, x: 90, y: 0}, 0.1, 0, 0, box, box)).toEqual(IDENTITY);
    expect(zoomAt({scale: 4, x: 0, y: 0}, 3, 200, 300, box, box).scale).toBe(MAX_ZOOM);
  });

  it('on the edge shows no empty band', () => {
    // The focus on the left edge gives x = -200 + 200 * 2.5 = 300, exactly the bound.
    const view = zoomAt(IDENTITY, DOUBLE_TAP_ZOOM, 0, 300, box, box);
    expect(view.x).toBe((400 * DOUBLE_TAP_ZOOM - 400) / 2);
  });
});

// The first photo has about 15.9 million pixels and the second about 49.9 million, on either side
// of the limit of 17 million.
it.each([
  ['a usual photo with all its pixels', {width: 3456, height: 4608}, 'none'],
  ['a photo too large to be drawn smaller', {width: 6120, height: 8160}, 'resize'],
  ['a photo of unknown size smaller', null, 'resize'],
])('decodes %s', (_, natural, method) => {
  expect(decoding(natural).resizeMethod).toBe(method);
});

it('moves an image only where it is larger than its box', () => {
  const fit = {width: 400, height: 200};
  // At scale 2 the image is 800 by 400: it overhangs the width by 200 on each side, but not the
  // height of 600, so y stays 0.
  expect(panBy({scale: 2, x: 0, y: 0}, 500, 500, fit, box)).toEqual({scale: 2, x: 200, y: 0});
  expect(panBy({scale: 2, x: 0, y: 0}, -30, 0, fit, box).x).toBe(-30);
});

it('puts an offset that is no number back to the centre', () => {
  expect(clampView({scale: 2, x: NaN, y: -10}, box, box)).toEqual({scale: 2, x: 0, y: -10});
});

it('takes a hair over the whole image for not zoomed', () => {
  expect([1, 1.01, 1.02].map(scale => isZoomed({scale, x: 0, y: 0}))).toEqual([false, false, true]);
});
