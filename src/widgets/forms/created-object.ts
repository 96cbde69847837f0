/*
 * One slot for the whole module holds the new object's id until it is taken.
 */
import {createdRecord} from './created-record';

const {remember, take, useNew} = createdRecord<void>('/object/new');
export const rememberCreatedObject = remember;
export const takeCreatedObject = take;
export const useNewObject = useNew;
