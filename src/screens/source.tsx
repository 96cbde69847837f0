export {SourceSheet as default} from '#/account/source/SourceSheet';
