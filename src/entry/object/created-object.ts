/*
 * Gives created objects a remember and take pair of their own.
 */
import {createdRecord} from '#/widgets/forms/created-record';

export const {remember: rememberCreatedObject, take: takeCreatedObject} = createdRecord();
