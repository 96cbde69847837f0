import {
  MAX_CHANNEL_URL,
  TELEGRAM_CHANNEL,
  TELEGRAM_CHANNEL_URL,
  VK_COMMUNITY_URL,
} from '#/domain/maker';
import {openAppLink} from '#/platform/links';
import {openPage} from '#/ui/navigation/open-page';

type ChannelLink = {title: string; hint: string; url: string; app?: string};

const hint = 'новости и советы';

/** The maker's news channels; one without a web address is left out. */
export const CHANNELS: readonly ChannelLink[] = [
  {title: 'Канал в MAX', hint, url: MAX_CHANNEL_URL},
  {
    title: 'Канал в Telegram',
    hint,
    url: TELEGRAM_CHANNEL_URL,
    app: `tg://resolve?domain=${TELEGRAM_CHANNEL}`,
  },
  {title: 'Сообщество VK', hint, url: VK_COMMUNITY_URL},
].filter(({url}) => url);

/** In its own app where the phone has it, else as a web page. */
export function openChannel({url, app}: ChannelLink): void {
  if (app) void openAppLink(app).catch(() => openPage(url));
  else openPage(url);
}
