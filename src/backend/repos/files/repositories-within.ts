import { readdir } from 'node:fs/promises'
import { join } from 'node:path'

/** Deeper ones are a package manager's own. */
const maxDepth = 2

/** The repositories and worktrees at a folder or not far below it. */
export async function findRepositoriesWithin(folder: string, depth = maxDepth): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  if (entries.some(({ name }) => name === '.git')) return [folder]
  const folders = entries.filter((entry) => depth > 0 && entry.isDirectory() && entry.name !== 'node_modules')
  const found = await Promise.all(folders.map(({ name }) => findRepositoriesWithin(join(folder, name), depth - 1)))
  return found.flat()
}
