import android from 'jest-expo/android/jest-preset.js';

const SCRIPTS = String.raw`\.[jt]sx?$`;
const [babel, babelOptions] = android.transform[SCRIPTS];

// Business days are local days: the same zone as in the other tests.
process.env.TZ = 'Europe/Moscow';

export default {
  preset: 'jest-expo/android',
  rootDir: '../..',
  roots: ['<rootDir>/src', '<rootDir>/tests/phone'],
  testMatch: ['<rootDir>/tests/phone/*.phone.ts?(x)'],
  testEnvironment: '<rootDir>/tests/phone/environment.mjs',
  setupFilesAfterEnv: ['<rootDir>/tests/phone/device.ts', '<rootDir>/tests/phone/faults.ts'],
  resolver: 'react-native-worklets/jest/resolver.js',
  // Named here: a Babel file in the project would be read by Metro too.
  transform: {[SCRIPTS]: [babel, {...babelOptions, presets: ['expo/internal/babel-preset']}]},
  // Packages that come as ES modules only, or uncompiled.
  transformIgnorePatterns: [
    '/node_modules/(?!(@?react-native|@?expo|standard-navigation|@noble))',
    ...android.transformIgnorePatterns.slice(1),
  ],
  // The first test of a fresh clone waits for the whole app to be compiled.
  testTimeout: 300_000,
  watchPlugins: [],
};
