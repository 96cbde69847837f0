export {BrigadeScreen as default} from '#/crews/hub/BrigadeScreen';
