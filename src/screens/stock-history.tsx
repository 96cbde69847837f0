export {StockHistoryScreen as default} from '#/entry/stock/StockHistoryScreen';
