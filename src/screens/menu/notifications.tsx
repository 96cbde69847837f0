export {NotificationsScreen as default} from '#/notify/screen/NotificationsScreen';
