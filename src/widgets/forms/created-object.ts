import {createdRecord} from './created-record';

export const {
  remember: rememberCreatedObject,
  take: takeCreatedObject,
  useNew: useNewObject,
} = createdRecord<void>('/object/new');
