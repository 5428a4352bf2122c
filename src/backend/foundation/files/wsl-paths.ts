import { posix } from 'node:path'

/** Where a WSL distribution has mounted the drives of Windows, by upper-case letter. */
export type WslDrives = ReadonlyMap<string, string>

/** A drive's root as `/proc/mounts` names it: the backslash stands there as it is, or escaped. */
const drive = String.raw`([A-Za-z]):(?:\\134|\\)`
const drivePathOption = new RegExp(`^path=${drive}`)
const driveDevice = new RegExp(`^(?:${drive}|([A-Za-z]):)$`)

/** Finds the mounted drives in the text of `/proc/mounts`. */
export function parseWslDriveMounts(text: string): WslDrives {
  const drives = new Map<string, string>()
  for (const line of text.split('\n')) {
    const [device, mountPoint, type, options = ''] = line.split(' ')
    if (!device || !mountPoint || !type) continue
    const letter = readDriveLetter(device, type, options.split(/[,;]/))
    if (letter) drives.set(letter.toUpperCase(), unescapeMountPoint(mountPoint))
  }
  return drives
}

function readDriveLetter(device: string, type: string, options: string[]): string | undefined {
  if (type === 'drvfs') {
    const found = driveDevice.exec(device)
    return found?.[1] ?? found?.[2]
  }
  if ((type !== '9p' && type !== 'virtiofs') || !options.includes('aname=drvfs')) return undefined
  return options.map((option) => drivePathOption.exec(option)?.[1]).find(Boolean)
}

/** Blanks, line ends and backslashes stand in the table as three octal digits. */
const unescapeMountPoint = (path: string) =>
  path.replace(/\\([0-7]{3})/g, (_escape, code: string) => String.fromCharCode(parseInt(code, 8)))

/** Where a WSL distribution finds a file that Windows names; null when it can't get at it. */
export function windowsPathToWsl(
  path: string,
  { drives, distro }: { drives: WslDrives; distro: string },
): string | null {
  const [, letter, onDrive] = /^([a-z]):[\\/](.*)$/is.exec(path) ?? []
  const [, share, inShare = ''] = /^\\\\wsl(?:\$|\.localhost)\\([^\\]+)(?:\\(.*))?$/is.exec(path) ?? []
  const isOurShare = share?.toLowerCase() === distro.toLowerCase()
  const base = letter ? drives.get(letter.toUpperCase()) : isOurShare ? '/' : undefined
  if (base === undefined) return null
  const rest = posix.normalize((onDrive ?? inShare).replaceAll('\\', '/'))
  return rest === '..' || rest.startsWith('../') ? null : posix.join(base, rest)
}
