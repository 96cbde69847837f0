/*
 * Joins three modules' tables; of equal export names the last wins.
 */
import * as ledger from './schema/ledger';
import * as records from './schema/records';
import * as team from './schema/team';

export const schema = {...ledger, ...records, ...team};
