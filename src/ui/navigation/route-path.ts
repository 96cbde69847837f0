import type {Href} from 'expo-router';

/** A route as its file names it, such as "/object/[id]". */
export type RoutePath = Exclude<Href, string>['pathname'];
