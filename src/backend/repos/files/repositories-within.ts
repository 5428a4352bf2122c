import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { codeOf } from '#backend/foundation/files/error-codes.ts'

/** Deeper ones are a package manager's own. */
const maxDepth = 2

/** The repositories and worktrees at a folder or not far below it. Fails where a folder can't be looked into. */
export async function findRepositoriesWithin(folder: string, depth = maxDepth): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch((err: unknown) => {
    if (!['ENOENT', 'ENOTDIR'].includes(codeOf(err) ?? '')) throw err
    return []
  })
  if (entries.some(({ name }) => name === '.git')) return [folder]
  const folders = entries.filter((entry) => depth > 0 && entry.isDirectory() && entry.name !== 'node_modules')
  const found = await Promise.all(folders.map(({ name }) => findRepositoriesWithin(join(folder, name), depth - 1)))
  return found.flat()
}
