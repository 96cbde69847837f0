/*
 * Makes the triggers on settings anew, with two more keys left uncounted.
 */
import {DROPPED, UNCOUNTED_SETTINGS} from './0043_phone_settings';
import {settingTriggers} from './backup-triggers';

export default `
${DROPPED}
--> statement-breakpoint
${settingTriggers([...UNCOUNTED_SETTINGS, 'notifications_asked', 'account_names'])}
`;
