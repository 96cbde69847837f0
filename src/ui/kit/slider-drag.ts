/** The step nearest to a position on the track. */
function nearestStep(position: number, width: number, steps: number): number {
  const step = Math.round((position / width) * (steps - 1));
  return Math.min(steps - 1, Math.max(0, step));
}

/** Turns a finger on a slider's track into steps, each told once. */
export class SliderDrag {
  private left = 0;
  private width = 0;

  constructor(
    private readonly steps: number,
    private index: number,
    private readonly report: (index: number) => void,
  ) {}

  measured(width: number): void {
    this.width = width;
  }

  /** The owner of the value has set it. */
  given(index: number): void {
    this.index = index;
  }

  start(pageX: number, positionInTrack: number): void {
    this.left = pageX - positionInTrack;
    this.move(pageX);
  }

  move(pageX: number): void {
    if (this.width > 0) this.to(nearestStep(pageX - this.left, this.width, this.steps));
  }

  /** One step up or down, for keys and screen readers. */
  by(change: 1 | -1): void {
    this.to(Math.min(this.steps - 1, Math.max(0, this.index + change)));
  }

  private to(index: number): void {
    if (index === this.index) return;
    this.index = index;
    this.report(index);
  }
}
