export {MoreScreen as default} from '#/shell/menu/MoreScreen';
