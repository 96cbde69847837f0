import {createdRecord} from '#/widgets/forms/created-record';

/** The material is for a line of the form, if one has asked for it. */
const {remember, useNew} = createdRecord<number | null>('/material/new');
export const rememberCreatedMaterial = remember;
export const useNewMaterial = useNew;
