/** For the root of a layer over the app: on a phone a touch ends at the layer. */
export const keepsClicks = {};
