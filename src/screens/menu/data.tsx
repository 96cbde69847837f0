export {DataScreen as default} from '#/shell/menu/DataScreen';
