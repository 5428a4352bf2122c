import { createHash } from 'node:crypto'
import { lstat, readdir, realpath } from 'node:fs/promises'
import { dirname, join, relative, sep } from 'node:path'
import { openOutsideFile } from '#backend/foundation/files/outside-files.ts'
import { holdsLocation, locationKey } from '#backend/storage/tables/location-keys.ts'

/** What a repository tells agents about itself. */
export interface RulesFilesDigest {
  /** A hash that changes with any change of a file in the content. */
  fingerprint: string
  content: string
  /** All files that were found, also those for which the content had no more room. */
  files: string[]
}

const rulesFileNames = [
  'AGENTS.md',
  'CLAUDE.md',
  'GEMINI.md',
  '.claude/CLAUDE.md',
  '.clinerules',
  '.cursorrules',
  '.windsurfrules',
  '.github/copilot-instructions.md',
]
const rulesFolders = [
  { folder: '.cursor/rules', ending: '.mdc' },
  { folder: '.github/instructions', ending: '.instructions.md' },
]

const maxFiles = 24
const maxFileBytes = 16 * 1024
const maxContentBytes = 48 * 1024
const truncatedLine = '\n[truncated]'

interface RulesFile {
  name: string
  path: string
  size: number
  mtimeMs: number
}

/**
 * Reads what a repository tells agents about itself. Null when it has no such files. Nothing outside of the repository
 * is read, wherever its links lead.
 */
export async function collectRulesFiles(repoRoot: string): Promise<RulesFilesDigest | null> {
  const root = await realpath(repoRoot).catch(() => undefined)
  if (root === undefined) return null
  const walked = await Promise.all(rulesFolders.map(({ folder, ending }) => walk(root, join(root, folder), ending)))
  const candidates = [...rulesFileNames.map((name) => join(root, name)), ...walked.flat()]
  const found = (await Promise.all(candidates.map((path) => inspect(root, path)))).filter((file) => file !== undefined)
  const files = found.toSorted((a, b) => (a.name < b.name ? -1 : 1)).slice(0, maxFiles)

  const hash = createHash('sha256')
  const pieces: string[] = []
  let used = 0
  for (const { name, path, size, mtimeMs } of files) {
    const bytes = await readStart(path).catch(() => undefined)
    if (!bytes) continue
    const header = `${pieces.length > 0 ? '\n\n' : ''}--- ${name} ---\n`
    const free = maxContentBytes - used - Buffer.byteLength(header)
    const isCut = size > maxFileBytes || bytes.length > free
    const room = free - (isCut ? truncatedLine.length : 0)
    if (room < 0) break
    // Streaming holds back half a character at the end.
    const text = new TextDecoder().decode(bytes.subarray(0, room), { stream: true })
    const piece = header + text + (isCut ? truncatedLine : '')
    pieces.push(piece)
    used += Buffer.byteLength(piece)
    for (const part of [name, String(size), String(mtimeMs), bytes]) hash.update(part).update('\0')
    if (used >= maxContentBytes) break
  }
  if (pieces.length === 0) return null
  return { fingerprint: hash.digest('hex'), content: pieces.join(''), files: files.map(({ name }) => name) }
}

/** Whether a folder really lies in the repository, since one on the way may be a link that leads elsewhere. */
async function isInside(root: string, folder: string): Promise<boolean> {
  const real = await realpath(folder).catch(() => undefined)
  return real !== undefined && holdsLocation(locationKey(root), locationKey(real))
}

async function walk(root: string, folder: string, ending: string): Promise<string[]> {
  if (!(await isInside(root, folder))) return []
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  const found = await Promise.all(
    entries
      .toSorted((a, b) => a.name.localeCompare(b.name))
      .map(async (entry) => {
        const path = join(folder, entry.name)
        if (entry.isDirectory()) return walk(root, path, ending)
        return entry.name.endsWith(ending) ? [path] : []
      }),
  )
  return found.flat()
}

async function inspect(root: string, path: string): Promise<RulesFile | undefined> {
  const stats = await lstat(path).catch(() => undefined)
  if (!stats?.isFile() || !(await isInside(root, dirname(path)))) return undefined
  const { size, mtimeMs } = stats
  return { name: relative(root, path).replaceAll(sep, '/'), path, size, mtimeMs }
}

async function readStart(path: string): Promise<Buffer> {
  await using file = await openOutsideFile(path)
  const { bytesRead, buffer } = await file.read(Buffer.alloc(maxFileBytes), 0, maxFileBytes, 0)
  return buffer.subarray(0, bytesRead)
}
