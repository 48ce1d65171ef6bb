/**
 * Runs in the payment page, and posts the source of a picture that is held for 600 ms. It is a text
 * because the phone's script engine keeps no source of a function, and plain because web views are old.
 */
export const PAGE_SCRIPT = `(function () {
  if (window.__keloQrPress) return;
  window.__keloQrPress = true;
  var timer = null;

  function cancel() {
    clearTimeout(timer);
    timer = null;
  }

  function sourceOf(element) {
    try {
      return element instanceof HTMLCanvasElement ? element.toDataURL('image/png') : element.currentSrc || element.src;
    } catch (error) {
      return ''; /* A canvas with another host's picture on it may not be read. */
    }
  }

  document.addEventListener('touchstart', function (event) {
    cancel();
    var element = event.target;
    if (!(element instanceof HTMLImageElement || element instanceof HTMLCanvasElement)) return;
    timer = setTimeout(function () {
      var src = sourceOf(element);
      if (src) window.ReactNativeWebView.postMessage(JSON.stringify({ t: 'img', src: src }));
    }, 600);
  }, true);

  ['touchend', 'touchmove', 'touchcancel'].forEach(function (name) {
    document.addEventListener(name, cancel, true);
  });
})();
true;`;
