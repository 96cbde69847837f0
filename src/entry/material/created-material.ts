import {createdRecord} from '#/entry/record/created-record';

export const {remember: rememberCreatedMaterial, take: takeCreatedMaterial} = createdRecord();
