interface Flight {
  /** Gives false to end the run even though another pass was asked for meanwhile. */
  pass(): Promise<boolean | void>;
  /** Takes the error that ended a run: those who wait for the run never get it. */
  failed(error: unknown): void;
  /** Follows every run, however it ended; a request made from here begins the next. */
  landed?(): void;
}

/** One pass at a time; all requests that come during a pass fold into one further pass. */
export class SingleFlight {
  private running: Promise<void> | null = null;
  private again = false;

  constructor(private readonly flight: Flight) {}

  /** Resolves when the run is over, its further passes included. */
  readonly run = (): Promise<void> => {
    if (this.running) {
      this.again = true;
      return this.running;
    }
    // Noted before the pass begins, whose very first step may ask for another.
    let end!: (run: Promise<void>) => void;
    const running = new Promise<void>(resolve => (end = resolve));
    this.running = running;
    end(this.fly());
    return running;
  };

  private async fly(): Promise<void> {
    try {
      let mayGoOn: boolean;
      do {
        this.again = false;
        mayGoOn = (await this.flight.pass()) !== false;
      } while (mayGoOn && this.again);
    } catch (error) {
      this.flight.failed(error);
    }
    this.running = null;
    try {
      this.flight.landed?.();
    } catch (error) {
      this.flight.failed(error);
    }
  }
}
