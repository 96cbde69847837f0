import {nativeBuildVersion} from 'expo-application';

/** The number by which the installed package is compared with a newer one. */
export function buildCode(): number | null {
  return /^\d+$/.test(nativeBuildVersion ?? '') ? Number(nativeBuildVersion) : null;
}
