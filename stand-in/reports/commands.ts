/*
 * Serves the route that reads a typed or spoken command about a report, within a context that the
 * phone sends.
 */
import {z} from 'zod';
import {ReportCommandContextSchema} from '#/server/formats/reports';
import type {Family} from '../frame/family';
import {recognitionRoute} from '../recognition/recognise';
import {formWith, typedOrSpoken} from '../recognition/uploads';
import {SignedKopecks} from './model';

/**
 * Taken out to replace the price alone. The arrays are built anew, so their limits must be stated
 * again.
 */
const {lines, extras} = ReportCommandContextSchema.shape;

/** As phones send it: with discounts. */
const SentContextSchema = ReportCommandContextSchema.extend({
  lines: z.array(lines.element.extend({price: SignedKopecks})).max(500),
  extras: z.array(extras.element.extend({price: SignedKopecks.nullable()})).max(100),
});

export const reportCommands: Family = {
  routes: [
    recognitionRoute('/llm/report-command', {
      task: 'report_command',
      ...formWith(SentContextSchema, typedOrSpoken),
    }),
  ],
};
