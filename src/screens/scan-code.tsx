export {ScanCodeScreen as default} from '#/team/crews/joining/ScanCodeScreen';
