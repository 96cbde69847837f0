export {MarginSheet as default} from '#/shell/home/MarginSheet';
