const named = process.env.EXPO_PUBLIC_SERVER_URL as string | undefined;

/** Named when the app is built; without it, `npm start` on the developer's desk. */
export const serverOrigin = (named || 'http://localhost:8080').replace(/\/$/, '');
