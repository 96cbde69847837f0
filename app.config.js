/** What differs from build to build, laid over app.json. The README names the variables. */
module.exports = ({config}) => {
  const {DISTRIBUTION, SCRIPT_UPDATES_URL, SCRIPT_UPDATES_CERTIFICATE} = process.env;
  return {
    ...config,
    ...scriptUpdates(SCRIPT_UPDATES_URL, SCRIPT_UPDATES_CERTIFICATE),
    android: DISTRIBUTION === 'rustore' ? config.android : installingItself(config.android),
  };
};

/** A downloaded script runs only when it is signed, and the app alone decides when to ask for one. */
function scriptUpdates(url, certificate) {
  if (!url || !certificate) return {updates: {enabled: false, checkAutomatically: 'NEVER'}};
  return {
    runtimeVersion: {policy: 'fingerprint'},
    updates: {
      enabled: true,
      checkAutomatically: 'NEVER',
      url,
      codeSigningCertificate: certificate,
      codeSigningMetadata: {keyid: 'main', alg: 'rsa-v1_5-sha256'},
    },
  };
}

function installingItself({permissions = [], ...android}) {
  return {...android, permissions: [...permissions, 'android.permission.REQUEST_INSTALL_PACKAGES']};
}
