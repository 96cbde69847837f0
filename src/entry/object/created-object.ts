import {createdRecord} from '#/entry/record/created-record';

export const {remember: rememberCreatedObject, take: takeCreatedObject} = createdRecord();
