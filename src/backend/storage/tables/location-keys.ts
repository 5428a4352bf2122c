import { posix, win32 } from 'node:path'

/** A path without `..`, doubled separators and a separator at its end. */
export function normalizeLocation(path: string, platform = process.platform): string {
  const { normalize, parse, sep } = pathRules(platform)
  const normal = normalize(path)
  return normal.endsWith(sep) && normal !== parse(normal).root ? normal.slice(0, -1) : normal
}

/**
 * A key by which places are compared: all spellings of one place have the same. The case of letters counts on Linux
 * only.
 */
export function locationKey(path: string, platform = process.platform): string {
  return nameKey(normalizeLocation(path, platform), platform)
}

/** `locationKey` for a part of a path that needs no normalizing. */
export const nameKey = (name: string, platform = process.platform): string =>
  platform === 'linux' ? name : name.normalize('NFC').toLowerCase()

/** Whether one key's place is that of another or lies in it. Only whole segments of the path count. */
export function holdsLocation(folderKey: string, key: string): boolean {
  const { sep } = pathRules(process.platform)
  return key === folderKey || key.startsWith(folderKey.endsWith(sep) ? folderKey : folderKey + sep)
}

/** Whether a path lies on a Windows drive, as seen from Windows or from Linux in WSL. */
export function isOnWindowsDrive(path: string, platform = process.platform, env = process.env): boolean {
  if (platform === 'win32') return /^[a-z]:/i.test(path)
  return env.WSL_DISTRO_NAME !== undefined && /^\/mnt\/[a-z](?:\/|$)/i.test(path)
}

const pathRules = (platform: NodeJS.Platform) => (platform === 'win32' ? win32 : posix)
