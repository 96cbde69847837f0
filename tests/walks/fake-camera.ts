import {mkdirSync, writeFileSync} from 'node:fs';
import path from 'node:path';
import {create} from 'qrcode';

/** What Chromium's fake camera sees; it reads the file whenever the camera is switched on. */
export const CAMERA_FILE = path.resolve('test-results', `camera-${process.pid}.y4m`);

const WIDTH = 640;
const HEIGHT = 480;
const MODULE = 8;

export function holdCodeToCamera(text: string): void {
  const {modules} = create(text);
  holdPictureToCamera(modules.size * MODULE, (x, y) =>
    Boolean(modules.get(Math.floor(y / MODULE), Math.floor(x / MODULE))),
  );
}

/** A square in black and white, of an even number of points a side. */
export function holdPictureToCamera(side: number, isDark: (x: number, y: number) => boolean): void {
  const [left, top] = [(WIDTH - side) / 2, (HEIGHT - side) / 2];
  const brightness = Buffer.alloc(WIDTH * HEIGHT, 235);
  for (let y = 0; y < side; y++) {
    for (let x = 0; x < side; x++) {
      if (isDark(x, y)) brightness[(top + y) * WIDTH + left + x] = 16;
    }
  }
  const head = Buffer.from(`YUV4MPEG2 W${WIDTH} H${HEIGHT} F10:1 Ip A1:1 C420jpeg\nFRAME\n`);
  const noColour = Buffer.alloc((WIDTH * HEIGHT) / 2, 128);
  mkdirSync(path.dirname(CAMERA_FILE), {recursive: true});
  writeFileSync(CAMERA_FILE, Buffer.concat([head, brightness, noColour]));
}
