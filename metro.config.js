const {getDefaultConfig} = require('expo/metro-config');

const config = getDefaultConfig(__dirname);

/** SQLite's own workers, which it would start for ways of storing that this app doesn't use. */
const UNUSED_WORKERS = /sqlite3-(worker1\.mjs|opfs-async-proxy\.js)$/;

/** The entry through which walks reach into the running app; every other build has an empty module there. */
const WALKS_ENTRY = /\/tests\/walks\/entry$/;

config.resolver.assetExts.push('wasm');
config.resolver.resolveRequest = (context, name, platform) => {
  if (UNUSED_WORKERS.test(name)) return {type: 'empty'};
  if (WALKS_ENTRY.test(name) && !process.env.WALKS) return {type: 'empty'};
  return context.resolveRequest(context, name, platform);
};

module.exports = config;
