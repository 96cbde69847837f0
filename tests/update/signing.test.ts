/*
 * Runs the signing change over the Gradle file from Expo's own template, so that a template which
 * no longer fits it fails here and not at a release. The result must sign debug and release builds
 * with different configurations, and changing it again must alter nothing.
 */
import {execFileSync} from 'node:child_process';
import {createRequire} from 'node:module';
import {expect, test} from 'vitest';

const require = createRequire(import.meta.url);
const {signedWithOwnKey} = require('../../signing.config.js') as {
  signedWithOwnKey: (gradle: string) => string;
};

const TEMPLATE = require.resolve('expo/template.tgz');
const BUILD = 'package/android/app/build.gradle';

test("the Android project that Expo makes signs its releases with the maker's key or not at all", () => {
  // With `-O` tar writes the file to its output, so nothing is unpacked on disk.
  const made = execFileSync('tar', ['-xzOf', TEMPLATE, BUILD], {encoding: 'utf8'});
  const gradle = signedWithOwnKey(made);
  // Takes the block up to the first brace indented by four spaces; if there is none, the empty
  // default makes the next check fail.
  const [, buildTypes = ''] = /\n {4}buildTypes \{([^]*?)\n {4}\}/.exec(gradle) ?? [];
  expect(buildTypes.match(/signingConfig .*/g)).toEqual([
    'signingConfig signingConfigs.debug',
    'signingConfig signingConfigs.release',
  ]);
  expect(gradle).toContain("storeFile file(System.getenv('RELEASE_KEYSTORE'))");
  expect(gradle).toContain('throw new GradleException("A release needs its signing key.');
  // `expo prebuild` goes over a project that is there already.
  expect(signedWithOwnKey(gradle)).toBe(gradle);
  // Without the line it has to replace, it must throw and not hand back a project signed some
  // other way.
  expect(() => signedWithOwnKey(made.replaceAll('signingConfigs.debug', 'other'))).toThrow();
});
