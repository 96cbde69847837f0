export {MemberDraftsScreen as default} from '#/crews/records/MemberDraftsScreen';
