export {TrashScreen as default} from '#/entry/trash/TrashScreen';
