/*
 * Sends a report model to the server and gives back either a finished spreadsheet or a link to
 * manage. Both renders post to the same path and return the reply's raw bytes: one sends a
 * form-encoded body, the other a multipart body with the template file. The pipeline's methods can
 * be taken apart here because they are arrow-function fields, which keep their instance.
 */
import type {ReportMapping} from '#/content/report-templates';
import type {WireReportModel} from '#/server/formats/reports';
import {ReportLinkSchema, ReportLinkStatusSchema} from '#/server/formats/reports';
import type {Pipeline} from './pipeline';
import {partsNamed} from './pipeline';
import {parsed} from './replies';
import type {FileRef} from './requests';
import {DELETE, GET, route} from './requests';

/** A customer report as a spreadsheet and as a link. */
export function reportCalls({ask, authed, postMultipart, tell}: Pipeline) {
  return {
    renderStandardXlsx: async (model: WireReportModel) => {
      const fields = {template_key: 'standard', payload: JSON.stringify({model})};
      // A string body doesn't tell its own format, so the content type has to be named here.
      const reply = await authed('/report/render', {
        method: 'POST',
        headers: {'Content-Type': 'application/x-www-form-urlencoded'},
        body: new URLSearchParams(fields).toString(),
      });
      return reply.bytes();
    },

    renderTemplate: async (template: FileRef, mapping: ReportMapping, model: WireReportModel) => {
      const payload = JSON.stringify({model, mapping});
      return (await postMultipart('/report/render', {payload}, {template})).bytes();
    },

    createReportLink: async (model: WireReportModel, photos: readonly FileRef[]) => {
      const payload = JSON.stringify(model);
      // Photos share one field name and keep their order. One that can't be read stops the call
      // before anything is sent.
      const reply = await postMultipart('/reports', {payload}, partsNamed('photos', photos));
      return parsed(ReportLinkSchema, await reply.json());
    },

    reportLinkStatus: async (id: number) =>
      ask(ReportLinkStatusSchema, route`/reports/${id}/status`, GET),
    revokeReportLink: async (id: number) => tell(route`/reports/${id}`, DELETE),
  };
}
