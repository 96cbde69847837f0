export {StartOverScreen as default} from '#/backup/screens/StartOverScreen';
