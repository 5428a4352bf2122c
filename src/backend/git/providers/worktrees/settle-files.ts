import { stat } from 'node:fs/promises'
import { sleep } from '#backend/foundation/processes/sleep.ts'
import { resolveGitDirUris } from '#backend/git/process/git-dir-files.ts'
import { trustedFrom, trustFiles } from '#backend/git/process/replace-index.ts'

interface Port {
  /** Runs git in the worktree. */
  exec: (args: readonly string[], options?: { stdin?: string; signal?: AbortSignal }) => Promise<string>
}

/**
 * For a worktree that was just made. Some files count as changed right after their checkout, for example those with line
 * ends that their attributes don't allow: nobody has changed them, yet git would refuse to rebase. It looks only into files
 * that are as new as its index, by the second.
 */
export async function settleFiles(path: string, { exec }: Port, options?: { signal?: AbortSignal }): Promise<void> {
  const gitDir = await resolveGitDirUris(path)
  if (!gitDir) return
  const index = `${gitDir.uri}/index`
  const seen = await stat(index)
  // Unlike `diff-files`, it reads a sparse index as it is.
  const raw = ['diff', '--raw', '--no-abbrev', '--no-renames', '--ignore-submodules', '-z']
  const listed = await exec(raw, options)
  const changed = [...listed.matchAll(/:\d+ \d+ (\w+) \w+ \w\0([^\0]+)\0/g)]
  if (changed.length === 0) return
  // Git would no longer see what a hook has written, either.
  const hash = ['hash-object', '--no-filters', '--stdin-paths']
  const stdin = changed.map(([, , name]) => `${name}\n`).join('')
  const found = await exec(hash, { ...options, stdin }).catch(() => '')
  if (found.trim() !== changed.map(([, committed]) => committed).join('\n')) return
  const next = trustedFrom(seen.mtimeMs)
  await sleep(Math.max(0, next - Date.now()), options)
  if ((await stat(index)).mtimeMs === seen.mtimeMs) await trustFiles(index, next)
}
