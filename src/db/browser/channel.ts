const TURN = 0;
const LENGTH = 1;
const MORE = 2;
const ATTACHED = 3;
const CONTROL_BYTES = 4 * Int32Array.BYTES_PER_ELEMENT;

const BUFFER_BYTES = 1 << 20;

/** The most bytes that can go with one text. */
export const ATTACHMENT_BYTES = 1 << 19;
const NOTHING = new Uint8Array();

const turns = {page: 0, worker: 1} as const;
type Side = keyof typeof turns;

const encoder = new TextEncoder();
const decoder = new TextDecoder();

export function channelBuffer(): SharedArrayBuffer {
  return new SharedArrayBuffer(CONTROL_BYTES + BUFFER_BYTES + ATTACHMENT_BYTES);
}

/**
 * One end of a conversation over shared memory in which page and worker speak by turns.
 * A text longer than the buffer goes over in pieces, each answered by an empty turn.
 */
export class Channel {
  private readonly control: Int32Array;
  private readonly bytes: Uint8Array;
  private readonly attachment: Uint8Array;

  constructor(
    buffer: SharedArrayBuffer,
    private readonly side: Side,
  ) {
    this.control = new Int32Array(buffer, 0, 4);
    this.bytes = new Uint8Array(buffer, CONTROL_BYTES, BUFFER_BYTES);
    this.attachment = new Uint8Array(buffer, CONTROL_BYTES + BUFFER_BYTES);
  }

  /** Whether the other side has answered, so that `receive` need not wait. */
  get isMyTurn(): boolean {
    return Atomics.load(this.control, TURN) === turns[this.side];
  }

  /** `bytes` go with the text as they are; the other side finds them in `attached`. */
  send(text: string, bytes: Uint8Array = NOTHING): void {
    this.attachment.set(bytes);
    this.control[ATTACHED] = bytes.length;
    const message = encoder.encode(text);
    let sent = 0;
    for (;;) {
      const piece = message.subarray(sent, sent + this.bytes.length);
      sent += piece.length;
      this.bytes.set(piece);
      this.control[LENGTH] = piece.length;
      this.control[MORE] = sent < message.length ? 1 : 0;
      this.passTurn();
      if (sent >= message.length) return;
      this.awaitTurn();
    }
  }

  receive(): string {
    let text = '';
    for (;;) {
      this.awaitTurn();
      const more = this.control[MORE] === 1;
      // A copy: decoders refuse shared memory.
      text += decoder.decode(this.bytes.slice(0, this.control[LENGTH]), {stream: more});
      if (!more) return text;
      this.passTurn();
    }
  }

  /** The bytes that came with the last text, until the next one is sent. */
  attached(): Uint8Array {
    return this.attachment.subarray(0, this.control[ATTACHED]);
  }

  private passTurn(): void {
    Atomics.store(this.control, TURN, turns[this.side === 'page' ? 'worker' : 'page']);
    Atomics.notify(this.control, TURN);
  }

  private awaitTurn(): void {
    const mine = turns[this.side];
    if (this.side === 'worker') {
      while (Atomics.load(this.control, TURN) !== mine) {
        Atomics.wait(this.control, TURN, turns.page);
      }
      return;
    }
    // A page may not sleep, so it asks until the answer is there.
    while (Atomics.load(this.control, TURN) !== mine);
  }
}
