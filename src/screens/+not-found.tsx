export {MissingSection as default} from '#/shell/routes/MissingSection';
