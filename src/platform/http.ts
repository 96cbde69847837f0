/**
 * Hands the request to fetch unchanged, a body of bytes included.
 */
export function sendRequest(address: string, request: RequestInit): Promise<Response> {
  return fetch(address, request);
}
