export {NewMaterialScreen as default} from '#/entry/material/NewMaterialScreen';
