/** Runs in a script world of its own: carries texts between the page's half of the bridge and the application. */
(() => {
  const application = window.webkit.messageHandlers.bridge;

  function connect(line) {
    const hand = (text) => line.dispatchEvent(new CustomEvent('down', { detail: text }));
    line.addEventListener('up', (event) => void application.postMessage(event.detail).then(hand, () => {}));
    const listen = () =>
      application.postMessage('').then(
        (texts) => {
          // The application is gone, and the page will be.
          if (texts === undefined) return;
          for (const text of JSON.parse(texts)) hand(text);
          listen();
        },
        () => {},
      );
    listen();
  }

  // Either half may start first, so each calls the other.
  const met = ({ relatedTarget: line }) => {
    removeEventListener('tavirn-bridge', met);
    line.dispatchEvent(new Event('met'));
    connect(line);
  };
  addEventListener('tavirn-bridge', met);
  dispatchEvent(new Event('tavirn-transport'));
})();
