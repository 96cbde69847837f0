export {NormsScreen as default} from '#/entry/norms/NormsScreen';
