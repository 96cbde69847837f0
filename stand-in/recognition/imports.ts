import type {Family} from '../frame/family';
import {route} from '../frame/family';

/** Price lists sent from a computer. Nothing takes them in yet, so none ever waits. */
export const imports: Family = {
  routes: [
    route('GET /import/pending', {access: 'device', answer: () => ({results: []})}),
    route('DELETE /import/results/:id', {access: 'device', answer() {}}),
  ],
};
