export {ShareInScreen as default} from '#/shell/share/ShareInScreen';
