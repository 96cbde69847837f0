export {TemplatesScreen as default} from '#/reports/blanks/TemplatesScreen';
