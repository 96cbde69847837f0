export {SettingsScreen as default} from '#/shell/menu/SettingsScreen';
