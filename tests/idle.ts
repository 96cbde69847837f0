// The phone's script engine has idle callbacks, Node has none.
globalThis.requestIdleCallback = callback =>
  Number(setTimeout(callback, 0, {didTimeout: false, timeRemaining: () => 0}));
