import { lstat, realpath, stat, type FileHandle } from 'node:fs/promises'
import { homedir, tmpdir } from 'node:os'
import { basename, dirname, extname, isAbsolute, join, parse, resolve } from 'node:path'
import { isMissing } from '#backend/foundation/files/error-codes.ts'
import { holdsPath } from '#backend/foundation/files/holds-path.ts'
import { openOutsideFile } from '#backend/foundation/files/outside-files.ts'
import { isReservedOnWindows } from '#backend/storage/attachments/attachment-names.ts'

/** The page that an agent made, and the folder from which it takes its other files. */
export interface ArtifactScope {
  entryPath: string
  /** The folder of the page's other files; null when the page has to do without them. */
  assetDirectory: string | null
}

export interface ArtifactFile {
  /** The path of the file, without links on the way. */
  filePath: string
  mimeType: string
  identity: { dev: bigint; ino: bigint }
}

/** `scripted`: the page runs its scripts, and its files may be written anew while somebody looks at it. */
export type ArtifactPolicy = 'static' | 'scripted'

export interface ArtifactPreviewOptions {
  /** Shows the page without its other files. */
  withoutAssets?: boolean
}

const entryType = 'text/html'

/** The types of files that a page may be made of. No other file in its folder is served. */
const assetTypes: Record<string, string> = {
  '.html': entryType,
  '.htm': entryType,
  '.css': 'text/css',
  '.js': 'text/javascript',
  '.mjs': 'text/javascript',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.avif': 'image/avif',
  '.svg': 'image/svg+xml',
  '.ico': 'image/x-icon',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.otf': 'font/otf',
  '.mp3': 'audio/mpeg',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
}
const typeOf = (path: string): string | undefined => assetTypes[extname(path).toLowerCase()]

export type ResolvedArtifactEntry = { status: 'refused' | 'missing' } | ({ status: 'ok' } & ArtifactScope)

/** Finds the page's file and folder. Takes the path as the agent gave it. */
export async function resolveArtifactEntry(
  entryPath: unknown,
  { withoutAssets = false }: ArtifactPreviewOptions = {},
  platform: NodeJS.Platform = process.platform,
): Promise<ResolvedArtifactEntry> {
  const refused = { status: 'refused' } as const
  if (typeof entryPath !== 'string' || entryPath === '' || entryPath.includes('\0')) return refused
  const path = entryPath.replace(/^~(?=$|[\\/])/, () => homedir())
  if (!isAbsolute(path) || (platform === 'win32' && isForeignWindowsPath(path))) return refused
  try {
    const real = await realpath(resolve(path))
    if ((platform === 'win32' && isForeignWindowsPath(real)) || typeOf(real) !== entryType) return refused
    if (!(await stat(real)).isFile()) return refused
    const folder = dirname(real)
    const assetDirectory = withoutAssets || (await isShared(folder)) ? null : folder
    return { status: 'ok', entryPath: real, assetDirectory }
  } catch (err) {
    return isMissing(err) ? { status: 'missing' } : refused
  }
}

/** Whether a Windows path leads to a share on the network, or to a device. */
const isForeignWindowsPath = (path: string) => /^[\\/]{2}/.test(path)

/** Whether a folder holds much beside the page, as a home folder does. Nothing of it is served then. */
async function isShared(folder: string): Promise<boolean> {
  const shared = await Promise.all([homedir(), tmpdir()].map((path) => realpath(path).catch(() => path)))
  return folder === parse(folder).root || shared.includes(folder)
}

/**
 * Finds a file of the page; null for everything else. `requestPath` is empty, or the page's own name, for the page
 * itself.
 */
export async function resolveArtifactFile(
  { entryPath, assetDirectory }: ArtifactScope,
  requestPath: string,
  platform: NodeJS.Platform = process.platform,
): Promise<ArtifactFile | null> {
  if (requestPath === '' || requestPath === basename(entryPath)) return identify(entryPath)
  const segments = requestPath.split('/')
  if (assetDirectory === null || !segments.every((segment) => isSafeName(segment, platform))) return null
  const filePath = await realpath(join(assetDirectory, ...segments)).catch(() => null)
  if (filePath === null) return null
  return filePath !== assetDirectory && holdsPath(assetDirectory, filePath) ? identify(filePath) : null
}

function isSafeName(segment: string, platform: NodeJS.Platform): boolean {
  if (segment === '' || segment === '.' || segment === '..' || /[/\0]/.test(segment)) return false
  return platform !== 'win32' || !(/[\\:]|[. ]$/.test(segment) || isReservedOnWindows(segment))
}

async function identify(filePath: string): Promise<ArtifactFile | null> {
  const mimeType = typeOf(filePath)
  const found = mimeType && (await lstat(filePath, { bigint: true }).catch(() => null))
  return found ? { filePath, mimeType, identity: { dev: found.dev, ino: found.ino } } : null
}

/**
 * Opens a file that was resolved a moment ago. Meanwhile somebody may have put another one in its place: a link is never
 * followed, and a static page is shown only as it was.
 */
export async function openArtifactFile({
  filePath,
  identity,
  policy,
}: ArtifactFile & { policy: ArtifactPolicy }): Promise<{ handle: FileHandle; size: number } | null> {
  const handle = await openOutsideFile(filePath).catch(() => null)
  if (!handle) return null
  try {
    const opened = await handle.stat({ bigint: true })
    const expected = policy === 'static' ? identity : await lstat(filePath, { bigint: true })
    const isSame = opened.dev === expected.dev && opened.ino === expected.ino
    if (opened.isFile() && isSame && (await realpath(filePath)) === filePath) {
      return { handle, size: Number(opened.size) }
    }
  } catch {
    // The file went away while it was looked at.
  }
  await handle.close()
  return null
}
