import {isRecord} from '#/db/json-members';
import type {Choices, DeliveryChannel, PrefsPatch} from '#/server/formats/notify';
import {DELIVERY_CHANNELS} from '#/server/formats/notify';

export function isGroupId(id: string): boolean {
  return /^[a-z_]{1,32}$/.test(id);
}

export function isEmptyPatch(patch: PrefsPatch): boolean {
  return Object.keys(patch).length === 0;
}

/** What of a stored value may be sent. */
export function sanitizePatch(value: unknown): PrefsPatch {
  if (!isRecord(value)) return {};
  return choicesWhere(value as PrefsPatch, (id, _, on) => isGroupId(id) && typeof on === 'boolean');
}

/** A choice that the user changed again while the request was out stays. */
export function withoutSent(pending: PrefsPatch, sent: PrefsPatch): PrefsPatch {
  return choicesWhere(pending, (id, channel, on) => on !== undefined && on !== sent[id]?.[channel]);
}

/** A group without a choice left is dropped. */
function choicesWhere(
  patch: Record<string, Choices | null>,
  stays: (id: string, channel: DeliveryChannel, on: unknown) => boolean,
): PrefsPatch {
  return Object.fromEntries(
    Object.entries(patch).flatMap(([id, choices]) => {
      const kept = DELIVERY_CHANNELS.map(channel => [channel, choices?.[channel]] as const).filter(
        ([channel, on]) => stays(id, channel, on),
      );
      return kept.length > 0 ? [[id, Object.fromEntries(kept)]] : [];
    }),
  );
}
