const {getDefaultConfig} = require('expo/metro-config');
const {STATE_FOLDER} = require('./scripts/state-folder');

const config = getDefaultConfig(__dirname);

/** SQLite's own workers, which it would start for ways of storing that this app doesn't use. */
const UNUSED_WORKERS = /sqlite3-(worker1\.mjs|opfs-async-proxy\.js)$/;

/** The entry through which walks reach into the running app; every other build has an empty module there. */
const WALKS_ENTRY = /\/tests\/walks\/entry$/;

/** The router's record of the browser's history, which the app wraps to make it patient. */
const ROUTERS_HISTORY = './createMemoryHistory';
const PAGE_HISTORY = require.resolve('./src/platform/page-history.web.ts');

/** Zod's messages in other languages: the user never sees its messages at all. */
const ZOD_TRANSLATIONS = /^\.\.\/locales\/index\.c?js$/;

/** Gestures load the animation library for handlers on the screen's own thread, which no browser has. */
const GESTURES_ANIMATIONS = /[\\/]react-native-gesture-handler[\\/].*reanimatedWrapper\.[jt]s$/;

/** Metro asks `path in LIBRARIES`. They load as their makers ordered it, side effects and all. */
const LIBRARIES = new Proxy({}, {has: (_, path) => /[\\/]node_modules[\\/]/.test(path)});

// A module of the app is evaluated when something of it is first used, not when it is imported.
config.transformer.getTransformOptions = async () => ({
  transform: {experimentalImportSupport: true, inlineRequires: {blockList: LIBRARIES}},
});

config.resolver.assetExts.push('wasm');

// Metro hands out every asset in the project to whoever asks, and a database is one.
const stateFiles = new RegExp(`^${STATE_FOLDER.replace(/[^\w/]/g, '\\$&')}[\\\\/]`);
config.resolver.blockList = [config.resolver.blockList, stateFiles].flat();

config.resolver.resolveRequest = (context, name, platform) => {
  if (UNUSED_WORKERS.test(name)) return {type: 'empty'};
  if (ZOD_TRANSLATIONS.test(name) && /[\\/]zod[\\/]/.test(context.originModulePath)) {
    return {type: 'empty'};
  }
  if (WALKS_ENTRY.test(name) && !process.env.WALKS) return {type: 'empty'};
  if (platform === 'web' && name === ROUTERS_HISTORY) {
    return {type: 'sourceFile', filePath: PAGE_HISTORY};
  }
  const isForGestures = GESTURES_ANIMATIONS.test(context.originModulePath);
  if (platform === 'web' && isForGestures && name === 'react-native-reanimated') {
    return {type: 'empty'};
  }
  return context.resolveRequest(context, name, platform);
};

module.exports = config;
