type Detail = string | {code: string; message: string; [more: string]: unknown};

/** An unsuccessful reply. Thrown, it undoes the request's transaction; returned, it lets it stand. */
export class Refusal extends Error {
  override name = 'Refusal';

  constructor(
    readonly status: number,
    readonly detail: Detail,
  ) {
    super(typeof detail === 'string' ? detail : detail.message);
  }

  toResponse(): Response {
    return Response.json({detail: this.detail}, {status: this.status});
  }
}
