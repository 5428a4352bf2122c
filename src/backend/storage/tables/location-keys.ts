import { posix, win32 } from 'node:path'

/** A path without `..`, doubled separators and a separator at its end. */
export function normalizeLocation(path: string, platform = process.platform): string {
  const { normalize, parse, sep } = pathRules(platform)
  const normal = normalize(path)
  return normal.endsWith(sep) && normal !== parse(normal).root ? normal.slice(0, -1) : normal
}

/** Two spellings of one place have the same key; file names differ in case on Linux only. */
export function locationKey(path: string, platform = process.platform): string {
  return nameKey(normalizeLocation(path, platform), platform)
}

/** The same for a part of a path that needs no normalizing. */
export const nameKey = (name: string, platform = process.platform): string =>
  platform === 'linux' ? name : name.normalize('NFC').toLowerCase()

/** Whether the place of one key is that of another or lies in it, by whole path segments. */
export function holdsLocation(folderKey: string, key: string): boolean {
  const { sep } = pathRules(process.platform)
  return key === folderKey || key.startsWith(folderKey.endsWith(sep) ? folderKey : folderKey + sep)
}

/** A drive of Windows, seen from there or from Linux in WSL. */
export function isOnWindowsDrive(path: string, platform = process.platform, env = process.env): boolean {
  if (platform === 'win32') return /^[a-z]:/i.test(path)
  return env.WSL_DISTRO_NAME !== undefined && /^\/mnt\/[a-z](?:\/|$)/i.test(path)
}

const pathRules = (platform: NodeJS.Platform) => (platform === 'win32' ? win32 : posix)
