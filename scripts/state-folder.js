const path = require('node:path');

/** Where the stand-in server keeps its state: the phone numbers of those who signed in among it. */
exports.STATE_FOLDER = path.resolve(__dirname, '..', process.env.STAND_IN_DIR || '.stand-in');
