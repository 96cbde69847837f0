export {MemberDraftsScreen as default} from '#/team/member/screens/MemberDraftsScreen';
