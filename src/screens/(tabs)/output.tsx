export {OutputScreen as default} from '#/shell/output/OutputScreen';
