export {ProfileScreen as default} from '#/shell/menu/ProfileScreen';
