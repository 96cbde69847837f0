export {AboutScreen as default} from '#/shell/menu/AboutScreen';
