export {DefaultPricesScreen as default} from '#/entry/price/DefaultPricesScreen';
