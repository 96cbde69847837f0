/**
 * Changes the Android project's Gradle file so that a release is signed with a key named by
 * environment variables, and fails without one. The exported plugin passes the file's text through
 * signedWithOwnKey, which is also exported by itself as a plain function from text to text.
 */
const {withAppBuildGradle} = require('expo/config-plugins');

const VARIABLES = {
  storeFile: 'RELEASE_KEYSTORE',
  storePassword: 'RELEASE_KEYSTORE_PASSWORD',
  keyAlias: 'RELEASE_KEY_ALIAS',
  keyPassword: 'RELEASE_KEY_PASSWORD',
};

/**
 * Only the variables' names are written into the Gradle file; their values are read when Gradle
 * runs.
 */
const KEY = `
        release {
            if (System.getenv('${VARIABLES.storeFile}')) {
                storeFile file(System.getenv('${VARIABLES.storeFile}'))
                storePassword System.getenv('${VARIABLES.storePassword}')
                keyAlias System.getenv('${VARIABLES.keyAlias}')
                keyPassword System.getenv('${VARIABLES.keyPassword}')
            }
        }`;

// Without a key Gradle makes an unsigned package, and calls that a success.
const CHECK = `
tasks.matching { it.name == 'preReleaseBuild' }.configureEach {
    def missing = ['${Object.values(VARIABLES).join("', '")}'].findAll { !System.getenv(it) }
    doFirst {
        if (missing) throw new GradleException("A release needs its signing key. Not set: \${missing.join(', ')}")
    }
}
`;

/** Expo's own project signs a release with the debug key, which everybody has. */
function signedWithOwnKey(gradle) {
  // CHECK is added along with the other changes, so its presence marks a file already done, and a
  // second run adds no second release block.
  if (gradle.includes(CHECK)) return gradle;
  const [start, debugKeys] = [
    /\n {4}signingConfigs \{/,
    /(\n {8}release \{[^}]*?signingConfig signingConfigs\.)debug\n/,
  ];
  // A replace without a match would return the text unchanged and say nothing, so both places are
  // looked for first.
  if (!start.test(gradle) || !debugKeys.test(gradle)) {
    throw new Error(
      'The Android project signs its releases in a way that signing.config.js does not know',
    );
  }
  // In the release build type signingConfigs.debug becomes signingConfigs.release; $& keeps the
  // opening line of signingConfigs and puts KEY right below it.
  return gradle.replace(debugKeys, '$1release\n').replace(start, `$&${KEY}`) + CHECK;
}

module.exports = config =>
  withAppBuildGradle(config, project => {
    project.modResults.contents = signedWithOwnKey(project.modResults.contents);
    return project;
  });
module.exports.signedWithOwnKey = signedWithOwnKey;
