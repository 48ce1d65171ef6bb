const STORES = ['keys', 'files'] as const;

let opened: Promise<IDBDatabase> | null = null;

function connect(): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.open('veltrane', 1);
    const forget = () => void (opened = null);
    request.onupgradeneeded = () => STORES.forEach((store) => request.result.createObjectStore(store));
    request.onsuccess = () => {
      request.result.onclose = forget;
      // Another page wants to delete or renew the database: do not stand in its way.
      request.result.onversionchange = () => {
        request.result.close();
        forget();
      };
      resolve(request.result);
    };
    request.onerror = () => {
      forget();
      reject(request.error ?? new Error('the browser refused its database'));
    };
  });
}

export function settled<T>(request: IDBRequest<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error ?? new Error('the database request failed'));
  });
}

/**
 * Runs work on one store of the browser's own database and resolves once it is stored.
 * The work may wait for requests of its store only: anything else ends the transaction.
 */
export async function transact<T>(
  store: (typeof STORES)[number],
  mode: IDBTransactionMode,
  work: (store: IDBObjectStore) => Promise<T>,
): Promise<T> {
  const database = await (opened ??= connect());
  const transaction = database.transaction(store, mode);
  const stored = new Promise<void>((resolve, reject) => {
    transaction.oncomplete = () => resolve();
    transaction.onabort = () => reject(transaction.error ?? new Error('the database gave up'));
  });
  const [result] = await Promise.all([work(transaction.objectStore(store)), stored]);
  return result;
}
