export interface Size {
  width: number;
  height: number;
}

/** How an image lies in its box: the offset of its centre, in points, and its scale. */
export interface View {
  scale: number;
  x: number;
  y: number;
}

export const IDENTITY: View = {scale: 1, x: 0, y: 0};
export const MAX_ZOOM = 5;
export const DOUBLE_TAP_ZOOM = 2.5;

/** Android refuses to draw a bitmap of over 100 MB, at four bytes a pixel, and the viewer holds three. */
const MOST_PIXELS = 17_000_000;

/** How Android decodes the file. Left alone, it keeps no more pixels than the unzoomed image shows. */
export function decoding(natural: Size | null) {
  return natural && natural.width * natural.height <= MOST_PIXELS
    ? ({resizeMethod: 'none'} as const)
    : ({resizeMethod: 'resize', resizeMultiplier: 2} as const);
}

function within(value: number, least: number, most: number): number {
  return Math.min(Math.max(value, least), most);
}

/** The size at scale 1: the image fills its box in one direction. */
export function fitSize(natural: Size | null, box: Size): Size {
  if (!natural || natural.width <= 0 || natural.height <= 0) return box;
  const factor = Math.min(box.width / natural.width, box.height / natural.height);
  return {width: natural.width * factor, height: natural.height * factor};
}

/** Leaves no empty band where the image covers the box, and does not move it where it is smaller. */
export function clampView(view: View, fit: Size, box: Size): View {
  const scale = within(view.scale, 1, MAX_ZOOM);
  const held = (offset: number, length: number, room: number) => {
    const bound = Math.max((length * scale - room) / 2, 0);
    return Number.isNaN(offset) ? 0 : within(offset, -bound, bound) + 0; // −0 becomes 0
  };
  return {
    scale,
    x: held(view.x, fit.width, box.width),
    y: held(view.y, fit.height, box.height),
  };
}

/** Keeps the point of the image under the focus where it is. */
export function zoomAt(
  view: View,
  factor: number,
  focusX: number,
  focusY: number,
  fit: Size,
  box: Size,
): View {
  const scale = within(view.scale * factor, 1, MAX_ZOOM);
  const ratio = scale / view.scale;
  const fromCentreX = focusX - box.width / 2;
  const fromCentreY = focusY - box.height / 2;
  return clampView(
    {
      scale,
      x: fromCentreX - (fromCentreX - view.x) * ratio,
      y: fromCentreY - (fromCentreY - view.y) * ratio,
    },
    fit,
    box,
  );
}

export function panBy(view: View, dx: number, dy: number, fit: Size, box: Size): View {
  return clampView({...view, x: view.x + dx, y: view.y + dy}, fit, box);
}

export function isZoomed(view: View): boolean {
  return view.scale > 1.01;
}
