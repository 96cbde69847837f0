/*
 * Checks what the app's configuration makes of the environment variables of a build, and what
 * `app.json` says about sharing. `configWith` sets the variables and then calls the configuration
 * function; they are taken back after each test, so that one build's settings don't leak into the
 * next.
 */
import {createRequire} from 'node:module';
import type {ExpoConfig} from 'expo/config';
import {afterEach, expect, test, vi} from 'vitest';
import app from '../../app.json';

/**
 * Loaded with `require`, which an ES module has to create for itself.
 */
const configure = createRequire(import.meta.url)('../../app.config.js') as (given: {
  config: object;
}) => ExpoConfig;

function configWith(variables: Record<string, string>): ExpoConfig {
  for (const [name, value] of Object.entries(variables)) vi.stubEnv(name, value);
  // A new object for each call, so that permissions added for one build can't show up in another.
  return configure({config: {android: {}}});
}

afterEach(() => void vi.unstubAllEnvs());

const url = {SCRIPT_UPDATES_URL: 'https://scripts.example'};
const certificate = {SCRIPT_UPDATES_CERTIFICATE: 'certificate.pem'};

// Either variable alone leaves updates off; both together turn them on, with the certificate
// passed on and no automatic check.
test.each([
  [{}, {enabled: false}],
  [url, {enabled: false}],
  [certificate, {enabled: false}],
  [
    {...url, ...certificate},
    {enabled: true, codeSigningCertificate: 'certificate.pem', checkAutomatically: 'NEVER'},
  ],
])('script updates need an address and a certificate: %j', (variables, updates) => {
  expect(configWith(variables).updates).toMatchObject(updates);
});

test("only the site's build may install packages", () => {
  expect(configWith({}).android?.permissions).toEqual([
    'android.permission.REQUEST_INSTALL_PACKAGES',
  ]);
  expect(configWith({DISTRIBUTION: 'rustore'}).android?.permissions).toBeUndefined();
});

test('Android offers the app for plain text, and for several files as for one', () => {
  const sharing = app.expo.plugins.find(plugin => plugin[0] === 'expo-sharing')![1] as {
    android: Record<'singleShareMimeTypes' | 'multipleShareMimeTypes', string[]>;
  };
  const {singleShareMimeTypes: single, multipleShareMimeTypes: several} = sharing.android;
  // The order of the types counts as well.
  expect(several).toEqual(single);
  expect(single).toContain('text/plain');
});
