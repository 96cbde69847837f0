import {getMockContext} from 'expo-router/testing-library';
import {SCREENS} from './app';
import type {FilledBooks} from './filled-books';

type Entry = keyof FilledBooks;

/** The record that each parameter of a path stands for, by the route up to that parameter. */
const PARAMETERS: Record<string, Entry> = {
  'confirm/receipt/[id]': 'receipt',
  'confirm/voice/[id]': 'dictation',
  'crew/[id]': 'crew',
  'join/[code]': 'inviteCode',
  'material/[id]': 'material',
  'object/[id]': 'object',
  'report/[objectId]': 'object',
  'report/[objectId]/[id]': 'report',
  'team/inbox/[id]': 'request',
  'team/[space]': 'space',
  'team/[space]/[object]': 'sharedObject',
};

/** Forms that are opened a second time, on a record. */
export const ON_RECORDS: [route: string, parameter: string, record: Entry][] = [
  ['buy/edit', 'id', 'wanted'],
  ['cash/new', 'editId', 'payment'],
  ['move/new', 'materialId', 'material'],
  ['output/new', 'editId', 'output'],
  ['purchase/new', 'editId', 'purchase'],
  ['writeoff/new', 'editId', 'writeoff'],
];

/** Routes that may send the user on at once; every other must stay open. */
export const LEADING_ON = ['onboarding'];

/** Every file of the screens' folder that is a screen, without its ending. */
export const ROUTES = getMockContext(SCREENS)
  .keys()
  .map(file => file.replace(/^\.\/|\.tsx?$/g, ''))
  .filter(route => !/(^|\/)(_layout|\+native-intent)$/.test(route));

export function pathOf(route: string, books: FilledBooks): string {
  const segments = route.split('/').filter(segment => !/^(index|\(.*\))$/.test(segment));
  const filled = segments.map((segment, index) => {
    if (!segment.startsWith('[')) return segment;
    const parameter = segments.slice(0, index + 1).join('/');
    const record = PARAMETERS[parameter];
    if (!record) throw new Error(`Add '${parameter}' to PARAMETERS in tests/phone/routes.ts`);
    return books[record];
  });
  return `/${filled.join('/')}`;
}
