export {BrigadeScreen as default} from '#/team/crews/hub/BrigadeScreen';
