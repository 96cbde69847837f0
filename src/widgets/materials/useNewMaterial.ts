import {createdRecord} from '#/widgets/forms/created-record';

/** The material is for a line of the form, if one has asked for it. */
export const {remember: rememberCreatedMaterial, useNew: useNewMaterial} = createdRecord<
  number | null
>('/material/new');
