export {CashScreen as default} from '#/entry/cash/CashScreen';
