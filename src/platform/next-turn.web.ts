/** Not a timer: in a tab out of sight that would take a second or a minute. */
export function nextTurn(): Promise<void> {
  const {port1, port2} = new MessageChannel();
  return new Promise(resolve => {
    port1.onmessage = () => resolve(port1.close());
    port2.postMessage(null);
  });
}
