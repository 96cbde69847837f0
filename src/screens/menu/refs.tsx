export {RefsScreen as default} from '#/shell/menu/RefsScreen';
