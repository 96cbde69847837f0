import {z} from 'zod';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {getJsonSetting, getSetting, setJsonSetting, setSetting} from '#/db/settings';
import {noConsent} from '#/server/errors';
import type {ConsentEvent} from '#/server/formats/account';
import {CONSENT_EVENTS} from '#/server/formats/account';
import {PROFILE_TITLE} from './account-texts';

/** Rises with the text: everybody then consents again before his next recognition. */
export const AI_CONSENT_VERSION = 2;

export const AI_CONSENT_TEXT = [
  'Я даю разработчику приложения как оператору персональных данных согласие на то, чтобы по моему запросу распознавались мои голосовые записи, фото и файлы документов, готовился текст отчёта и ответы ассистента.',
  'Что передаётся: записи голоса, изображения и файлы документов, вопросы ассистенту, названия объектов, работ и материалов. В них могут быть имена и адреса. Номер телефона, почта и данные аккаунта не передаются.',
  'Кому: подрядчику, который предоставляет доступ к модели искусственного интеллекта, и разработчику этой модели. Обработка идёт в Сингапуре и Китае.',
  'Записи и фото после распознавания не хранятся. Разобранный результат без фото остаётся на сервере до 15 минут (разобранный прайс - до 24 часов) на случай обрыва связи, затем удаляется.',
  `Отозвать согласие можно в любой момент: «Ещё» → «${PROFILE_TITLE}» → «Распознавание» → «Отозвать».`,
  'Без согласия ручной ввод, склад, деньги и отчёты работают полностью.',
].join('\n\n');

const AiConsentEventSchema = z.object({event: z.enum(CONSENT_EVENTS), version: z.number()});

export type AiConsentEvent = z.infer<typeof AiConsentEventSchema>;

export function hasAiConsent(db: Database): boolean {
  return Number(getSetting(db, 'ai_consent_version')) >= AI_CONSENT_VERSION;
}

/** Asked before the user puts work into what would be refused. `kept` names what waits already. */
export function requireAiConsent(db: Database, kept?: string): void {
  if (!hasAiConsent(db)) throw noConsent(kept);
}

export function giveAiConsent(db: Database, deps: ServiceDeps): void {
  record(db, 'given', deps);
}

export function revokeAiConsent(db: Database, deps: ServiceDeps): void {
  record(db, 'revoked', deps);
}

function record(db: Database, event: ConsentEvent, deps: ServiceDeps): void {
  const given = event === 'given';
  db.transaction(tx => {
    setSetting(tx, 'ai_consent_version', given ? String(AI_CONSENT_VERSION) : '', deps);
    setSetting(tx, 'ai_consent_at', given ? deps.now() : '', deps);
    setJsonSetting(tx, 'ai_consent_sync', {event, version: AI_CONSENT_VERSION}, deps);
  });
}

/** What the server has yet to hear of. */
export function pendingAiConsentEvent(db: Database): AiConsentEvent | null {
  return AiConsentEventSchema.safeParse(getJsonSetting(db, 'ai_consent_sync')).data ?? null;
}

/** Never fails: an event that didn't get through waits for the next pass. */
export async function syncAiConsent(
  send: (event: ConsentEvent, version: number) => Promise<unknown>,
  db: Database,
  deps: ServiceDeps,
): Promise<void> {
  try {
    const sent = pendingAiConsentEvent(db);
    if (!sent) return;
    await send(sent.event, sent.version);
    // The user may have changed his mind while the request was out.
    if (JSON.stringify(pendingAiConsentEvent(db)) === JSON.stringify(sent)) {
      setSetting(db, 'ai_consent_sync', '', deps);
    }
  } catch {
    // Still pending.
  }
}
