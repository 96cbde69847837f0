export {JobsScreen as default} from '#/entry/jobs/JobsScreen';
