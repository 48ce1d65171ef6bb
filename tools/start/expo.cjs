/** Expo's command line, tied to the process that started it: it ends with that one, even when that one is killed. */
process.on('disconnect', () => process.exit());
require('expo/bin/cli');
