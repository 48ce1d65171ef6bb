import { setMaxListeners } from 'node:events';

// All requests of a content probe listen to one signal, and Node.js takes more than ten listeners for a leak.
setMaxListeners(64);
