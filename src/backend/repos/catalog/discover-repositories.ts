import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { locationKey, normalizeLocation } from '#backend/storage/tables/location-keys.ts'

export interface DiscoveryOptions {
  maxDepth?: number
  maxResults?: number
  /** Folders not to enter. */
  exclude?: readonly string[]
  /** The folder itself doesn't count, even if it is a repository. */
  onlyBelow?: boolean
}

/** Folders that hold other people's repositories, or very many files. */
const excludedNames = new Set([
  'node_modules',
  'bower_components',
  'vendor',
  'venv',
  '__pycache__',
  'Pods',
  'Library',
  'Applications',
  'AppData',
  '$RECYCLE.BIN',
])

/** The main worktrees at or below a folder, depth first. Fails only when the folder itself can't be listed. */
export async function discoverRepositories(
  root: string,
  { maxDepth = 3, maxResults = 500, exclude = [], onlyBelow = false }: DiscoveryOptions = {},
): Promise<string[]> {
  const excluded = new Set(exclude.map((folder) => locationKey(folder)))
  const found: string[] = []

  async function visit(folder: string, depth: number): Promise<void> {
    if (found.length >= maxResults || excluded.has(locationKey(folder))) return
    const entries = await readdir(folder, { withFileTypes: true }).catch((err: unknown) => {
      if (depth === 0) throw err
      return []
    })
    const dotGit = depth === 0 && onlyBelow ? undefined : entries.find(({ name }) => name === '.git')
    if (dotGit?.isDirectory()) found.push(normalizeLocation(folder))
    if (dotGit || depth >= maxDepth) return
    for (const entry of entries) {
      const { name } = entry
      if (entry.isDirectory() && !name.startsWith('.') && !excludedNames.has(name))
        await visit(join(folder, name), depth + 1)
    }
  }

  await visit(root, 0)
  return found
}
