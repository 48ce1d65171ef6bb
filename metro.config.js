const { getDefaultConfig } = require('expo/metro-config');

const config = getDefaultConfig(__dirname);

// A module is evaluated when one of its names is first used, so a start pays only for the screen that it draws.
// A module that must act when it loads is therefore imported for its effect alone: `import './module'`.
// Imports are left to Babel, whose modules come out smaller and load sooner than the bundler's own.
const { getTransformOptions } = config.transformer;
config.transformer.getTransformOptions = async (...args) => {
  const options = await getTransformOptions(...args);
  return { ...options, transform: { ...options.transform, inlineRequires: true, experimentalImportSupport: false } };
};

// Only the router's native tabs and toolbars draw with these, and the app has neither: 976 KB of font, 88 KB of script.
const UNUSED = /^(expo-symbols|@expo\/ui)(\/|$)/;
config.resolver.resolveRequest = (context, name, platform) =>
  UNUSED.test(name) ? { type: 'empty' } : context.resolveRequest(context, name, platform);

module.exports = config;
