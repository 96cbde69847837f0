// Placeholders, to be filled in before a release. Nobody can register a host under ".example".

/** The publisher's legal details. */
export const DEVELOPER = {
  name: 'ИП Фамилия Имя Отчество',
  ogrnip: '000000000000000',
  inn: '000000000000',
  address: '000000, город, улица, дом',
  email: 'support@varnek.example',
  phone: '+7 000 000-00-00',
  site: 'varnek.example',
} as const;

const SITE = `https://${DEVELOPER.site}`;

export const AI_CONSENT_URL = `${SITE}/legal/consent-ai`;
export const CONSENT_URL = `${SITE}/legal/consent-backup`;
export const PRIVACY_URL = `${SITE}/legal/privacy`;
export const OFFER_URL = `${SITE}/legal/offer`;

/** Screens link to the consent, the privacy policy and the offer only while the site has them. */
export const LEGAL_PUBLISHED: boolean = true;

/** The store's page on how to install it. */
export const RUSTORE_INSTALL_URL = 'https://rustore.example/instruction';

export const AGE_MARK = '18+';
export const AGE_NOTE = `${AGE_MARK} · для совершеннолетних: оферта принимается с 18 лет.`;

export const HELP_URL = `${SITE}/help`;

/** Packages are installed from here only: whoever holds this host holds the installer. */
export const UPDATE_ORIGIN = `${SITE}/`;
export const RUSTORE_APP_URL = 'https://rustore.example/catalog/app/ru.varnek.kelo';

export const MAX_CHANNEL_URL = 'https://max.example/varnek';
export const VK_COMMUNITY_URL = 'https://vk.example/varnek';
/** No real channel's name begins with a digit. */
export const TELEGRAM_CHANNEL = '00000';
export const TELEGRAM_CHANNEL_URL = `https://telegram.example/${TELEGRAM_CHANNEL}`;
