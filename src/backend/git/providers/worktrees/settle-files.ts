import { utimes } from 'node:fs/promises'
import { join } from 'node:path'
import { sleep } from '#backend/foundation/processes/sleep.ts'

interface Worktree {
  exec: (args: readonly string[], options?: { stdin?: string; signal?: AbortSignal }) => Promise<string>
}

/**
 * For a worktree that was just made. Some files count as changed right after their checkout, for example those with line
 * ends that their attributes don't allow: nobody has changed them, yet git would refuse to rebase. It looks only into files
 * that are as new as its index, by the second.
 */
export async function settleFiles(worktree: Worktree, options?: { signal?: AbortSignal }): Promise<void> {
  // Unlike `diff-files`, it reads a sparse index as it is.
  const raw = ['diff', '--raw', '--no-abbrev', '--no-renames', '--ignore-submodules', '-z']
  const listed = await worktree.exec(raw, options)
  const changed = [...listed.matchAll(/:\d+ \d+ (\w+) \w+ \w\0([^\0]+)\0/g)]
  if (changed.length === 0) return
  // Git would no longer see what a hook has written, either.
  const hash = ['hash-object', '--no-filters', '--stdin-paths']
  const stdin = changed.map(([, , path]) => `${path}\n`).join('')
  const found = await worktree.exec(hash, { ...options, stdin }).catch(() => '')
  if (found.trim() !== changed.map(([, committed]) => committed).join('\n')) return
  const gitDir = await worktree.exec(['rev-parse', '--absolute-git-dir'], options)
  await sleep(1000 - (Date.now() % 1000), options)
  await utimes(join(gitDir.trim(), 'index'), new Date(), new Date())
}
