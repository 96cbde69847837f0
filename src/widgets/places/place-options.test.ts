/*
 * Pins down which places placeOptions offers, in what order and under what names, and that a key
 * made by placeKey leads back to its place through placeOfKey.
 */
import {expect, it} from 'vitest';
import {placeKey, placeOfKey, placeOptions} from './place-options';

const house = {id: 'house', name: 'Дом'};
const garage = {id: 'garage', name: 'Гараж'};
/**
 * Each case passes just the options it is about; they are spread over defaults of one house and
 * nothing kept.
 */
const labels = (options: Partial<Parameters<typeof placeOptions>[0]>) =>
  placeOptions({
    ...{objects: [house], kept: [], dotOf: () => undefined, crewOf: () => undefined},
    ...options,
  }).map(option => option.name);

it('offers the warehouse where it can be chosen, the objects, and the chosen finished one', () => {
  expect(labels({})).toEqual(['Дом']);
  expect(labels({none: 'На склад', kept: [house]})).toEqual(['На склад', 'Дом']);
  expect(labels({kept: [garage]})).toEqual(['Дом', 'Гараж']);
});

// null excludes the warehouse and undefined excludes nothing, so the two must not be merged.
it('leaves out the place that can not be chosen, were it the warehouse', () => {
  expect(labels({none: 'Склад', except: 'house'})).toEqual(['Склад']);
  expect(labels({none: 'Склад', except: null})).toEqual(['Дом']);
  expect(labels({none: 'Склад', except: undefined})).toEqual(['Склад', 'Дом']);
});

it('tells the warehouse from no choice', () => {
  expect(placeKey(undefined)).toBeUndefined();
  expect([null, 'house'].map(place => placeOfKey(placeKey(place)!))).toEqual([null, 'house']);
});

// The house without a crew, customer or address keeps its bare name.
it("tells an owner's object from a namesake by its crew", () => {
  const crews: Record<string, string> = {
    first: 'Электрики',
    second: 'Щитовики',
    garage: 'Щитовики',
  };
  const namesakes = ['first', 'second'].map(id => ({id, name: 'Дом'}));
  expect(
    labels({objects: [house, ...namesakes, garage], none: 'Склад', crewOf: id => crews[id]}),
  ).toEqual(['Склад', 'Дом', 'Дом · Электрики', 'Дом · Щитовики', 'Гараж']);
});

// An empty customer name falls through to the address, and «квартира» counts as a namesake of
// «Квартира» despite the case.
it('tells own objects of one name apart by the customer or the address', () => {
  const flats = [
    {id: 'a', name: 'Квартира', customer_name: 'Иванов', address: 'Лесная 1'},
    {id: 'b', name: 'квартира', customer_name: '', address: 'Лесная 2'},
    {...garage, customer_name: 'Петров'},
  ];
  expect(labels({objects: flats})).toEqual(['Квартира · Иванов', 'квартира · Лесная 2', 'Гараж']);
});
