/** Asks one of the browser's stores of values, which holds more than texts; what was put is on the disk then. */
export function withKeptValues<T>(
  [database, store]: readonly [database: string, store: string],
  mode: IDBTransactionMode,
  ask: (values: IDBObjectStore) => IDBRequest<T>,
): Promise<T> {
  return new Promise((resolve, reject) => {
    const opening = indexedDB.open(database);
    opening.onupgradeneeded = () => opening.result.createObjectStore(store);
    opening.onerror = () => reject(opening.error!);
    opening.onsuccess = () => {
      const transaction = opening.result.transaction(store, mode, {durability: 'strict'});
      const request = ask(transaction.objectStore(store));
      transaction.oncomplete = () => resolve(request.result);
      transaction.onabort = () => reject(transaction.error!);
      opening.result.close();
    };
  });
}
