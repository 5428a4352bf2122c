import { recordOf } from '../json/read.ts'

const drive = /^[a-z]:$/i
const shareRoot = /^\\\\[^\\/]+[\\/][^\\/]+$/

/**
 * A path in a form that can be compared: forward slashes, no separator at the end (so that a root is empty), and the
 * drive in lower case.
 */
const comparable = (path: string): string =>
  path
    .replaceAll('\\', '/')
    .replace(/\/+$/, '')
    .replace(/^[A-Z]:/, (name) => name.toLowerCase())

const isWithin = (path: string, folder: string): boolean => path === folder || path.startsWith(`${folder}/`)

const isAbsolute = (path: string): boolean => /^(?:\/(?!\/)|[a-z]:[\\/]|\\\\[^\\/]+\\[^\\/]+)/i.test(path)

/** Why the back end has refused to trust a folder, which it does whoever asks. */
export function trustedFolderRefusal(error: unknown): 'relative' | 'root' | undefined {
  const { code, data } = recordOf(error) ?? {}
  const reason = recordOf(data)?.reason
  return code === 'trusted-folder-refused' && (reason === 'relative' || reason === 'root') ? reason : undefined
}

/** The deepest of the trusted folders that hold a path. */
export function closestTrustedFolder<Folder extends { path: string }>(
  path: string,
  folders: readonly Folder[],
): Folder | undefined {
  const place = comparable(path)
  return folders
    .filter((folder) => isWithin(place, comparable(folder.path)))
    .toSorted((one, other) => comparable(other.path).length - comparable(one.path).length)
    .at(0)
}

/** The folder that holds a path, unless it is a root. */
export function parentTrustCandidate(path: string): string | undefined {
  const place = path.replace(/[\\/]+$/, '')
  const end = Math.max(place.lastIndexOf('/'), place.lastIndexOf('\\'))
  const parent = place.slice(0, Math.max(0, end)).replace(/[\\/]+$/, '')
  return parent === '' || drive.test(parent) || shareRoot.test(parent) || /^\\\\[^\\/]*$/.test(parent)
    ? undefined
    : parent
}

/** Whether the person's whole home would be trusted with a folder. */
export function coversHomeFolder(folder: string, home: string | undefined): boolean {
  const house = comparable(home ?? '')
  return house !== '' && isWithin(house, comparable(folder))
}

export const isRootFolder = (path: string): boolean => {
  const place = path.replace(/[\\/]+$/, '')
  return place === '' || drive.test(place) || shareRoot.test(place)
}

/** The folder to offer for trusting when the person points at a path. */
export function trustSuggestionFor(
  path: string | undefined,
  folders: readonly { path: string }[],
  home: string | undefined,
): string | undefined {
  if (!path || !isAbsolute(path) || isRootFolder(path)) return undefined
  return coversHomeFolder(path, home) || closestTrustedFolder(path, folders) ? undefined : path
}
