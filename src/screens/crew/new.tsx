export {NewCrewScreen as default} from '#/team/crews/card/NewCrewScreen';
