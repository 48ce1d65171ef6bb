/** What a phone's Hermes offers and its older host build lacks. That one prints with a function of its own. */
var console = { log: print, warn: print, error: print };

function TextEncoder() {}
TextEncoder.prototype.encode = function (text) {
  var binary = unescape(encodeURIComponent(text));
  var bytes = new Uint8Array(binary.length);
  for (var at = 0; at < bytes.length; at++) bytes[at] = binary.charCodeAt(at);
  return bytes;
};

function TextDecoder() {}
TextDecoder.prototype.decode = function (bytes) {
  var binary = '';
  for (var at = 0; at < bytes.length; at++) binary += String.fromCharCode(bytes[at]);
  return decodeURIComponent(escape(binary));
};
