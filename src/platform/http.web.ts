/** Bytes go as a blob: the page stands still while the browser takes a large array itself. */
export function sendRequest(address: string, request: RequestInit): Promise<Response> {
  if (!(request.body instanceof Uint8Array)) return fetch(address, request);
  return fetch(address, {...request, body: new Blob([request.body as Uint8Array<ArrayBuffer>])});
}
