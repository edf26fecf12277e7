// The test that drives this page sends with port.postMessage, and gets what the host says from next().
const port = chrome.runtime.connectNative("org.keldo.test");
const messages = new ReadableStream({
  start(queue) {
    port.onMessage.addListener((message) => queue.enqueue(message));
    port.onDisconnect.addListener(() => queue.error(chrome.runtime.lastError));
  },
}).getReader();
const next = async () => (await messages.read()).value;
