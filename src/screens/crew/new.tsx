export {NewCrewScreen as default} from '#/crews/card/NewCrewScreen';
