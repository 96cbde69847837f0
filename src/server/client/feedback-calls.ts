/*
 * Sends a user's letter to the server as a multipart form, with an optional screenshot, and checks
 * the receipt that comes back.
 */
import {FeedbackReceivedSchema} from '#/server/formats/account';
import type {KeloClientDeps, Pipeline} from './pipeline';
import {parsed} from './replies';
import {screenshotRef} from './requests';

interface Feedback {
  text: string;
  /** Where it was opened from. */
  screen: string;
  canReply: boolean;
  /** The same in every attempt of one letter. */
  clientId?: string | null;
  supportId?: string | null;
  imageUri?: string | null;
}

/**
 * Limit on how much of a reply that breaks the contract is kept in the error's `raw`.
 */
const LONGEST_RAW = 2000;

export function feedbackCalls({postMultipart, docTimeoutMs}: Pipeline, deps: KeloClientDeps) {
  return {
    sendFeedback: async ({text, screen, canReply, clientId, supportId, imageUri}: Feedback) => {
      const model = deps.deviceModel?.();
      // Form fields are strings, so the flag becomes "true" or "false". An empty version label
      // falls back to `appVersion`, and optional values that are null or empty leave their field
      // out altogether.
      const fields = {
        text,
        screen,
        can_reply: String(canReply),
        app_version: deps.versionLabel?.() || deps.appVersion,
        ...(model && {device_model: model}),
        ...(clientId && {client_id: clientId}),
        ...(supportId && {support_id: supportId}),
      };
      const files = imageUri ? {file: screenshotRef(imageUri)} : [];
      const reply = await postMultipart('/feedback', fields, files, docTimeoutMs);
      return parsed(FeedbackReceivedSchema, await reply.json(), LONGEST_RAW);
    },
  };
}
