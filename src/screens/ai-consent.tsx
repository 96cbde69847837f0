export {AiConsentScreen as default} from '#/account/consent/AiConsentScreen';
