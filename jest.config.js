const { readdirSync } = require('node:fs');
const { join } = require('node:path');
const preset = require('jest-expo/android/jest-preset');

const modulesIn = (folder) => readdirSync(join(__dirname, folder)).map((file) => file.replace(/\.tsx?$/, ''));

/** A module in tests/platform stands in for the one of the same name in platform. */
const doubles = modulesIn('tests/platform').filter((name) => modulesIn('platform').includes(name));

/**
 * Unit and screen tests run on a device layer kept in memory: see tests/platform.
 *
 * At the end jest may say that a worker process has failed to exit gracefully. Nothing is left open then: Node.js takes
 * longer to give the memory of so many tests back than the half second that jest waits.
 */
module.exports = {
  preset: 'jest-expo/android',
  // Every log line is echoed to the console; a failing test is easier to read without them.
  silent: true,
  // It ends what hangs, and judges no speed: on a busy machine a good test may take a minute.
  testTimeout: 300_000,
  setupFiles: ['<rootDir>/tests/setup.ts'],
  testMatch: ['<rootDir>/**/*.test.ts', '<rootDir>/**/*.test.tsx'],
  testPathIgnorePatterns: ['/node_modules/', '<rootDir>/tests/(android|browser)/', '<rootDir>/dist/'],
  // The hash and cipher libraries ship as modules that jest must translate too.
  transformIgnorePatterns: preset.transformIgnorePatterns.map((pattern) => pattern.replace('(?!(', '(?!(@noble|')),
  moduleNameMapper: {
    [`^@/platform/(${doubles.join('|')})$`]: '<rootDir>/tests/platform/$1',
    '^@/(.*)$': '<rootDir>/$1',
  },
};
