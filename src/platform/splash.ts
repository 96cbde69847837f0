/** Until the first screen shows, the system's picture lies over everything: messages of the start too. */
export {hide as hideSplash} from 'expo-splash-screen';
