export {ObjectsScreen as default} from '#/shell/objects/ObjectsScreen';
