import { hash } from 'node:crypto'
import { lstat, readdir, realpath, rm } from 'node:fs/promises'
import { join, sep } from 'node:path'
import { readOutsideText } from '#backend/foundation/files/outside-files.ts'

/** Left by a session's `post-checkout` hook: that session checked this worktree out. */
export interface Breadcrumb {
  name: string
  sessionId: string
  worktreePath: string
}

const maxBreadcrumbAgeMs = 7 * 24 * 3_600_000
const maxBreadcrumbs = 500

/** Undefined when the folder cannot be read. Half-written files begin with a dot. */
export const listBreadcrumbNames = (folder: string): Promise<string[] | undefined> =>
  readdir(folder).then(
    (names) => names.filter((name) => !name.startsWith('.')),
    () => undefined,
  )

export async function readBreadcrumb(folder: string, name: string): Promise<Breadcrumb | undefined> {
  const [, sessionId, worktreePath] =
    /^([^\n]+)\n(.+)$/s.exec(await readOutsideText(join(folder, name)).catch(() => '')) ?? []
  return sessionId && worktreePath ? { name, sessionId, worktreePath } : undefined
}

/** The hook names the file by `git hash-object` of the real path, in whichever hash the repository uses. */
export async function findBreadcrumb(folder: string, worktreePath: string): Promise<Breadcrumb | undefined> {
  const path = (await realpath(worktreePath).catch(() => worktreePath)).replaceAll(sep, '/')
  const blob = `blob ${Buffer.byteLength(path)}\0${path}`
  return (await readBreadcrumb(folder, hash('sha1', blob))) ?? readBreadcrumb(folder, hash('sha256', blob))
}

export const deleteBreadcrumb = (folder: string, name: string): Promise<void> => rm(join(folder, name), { force: true })

/** For breadcrumbs that nobody handled. Never fails. */
export async function pruneBreadcrumbs(folder: string): Promise<void> {
  const names = await readdir(folder).catch(() => [])
  const found = await Promise.all(
    names.map(async (name) => ({ name, stats: await lstat(join(folder, name)).catch(() => undefined) })),
  )
  const newestFirst = found
    .flatMap(({ name, stats }) => (stats?.isFile() ? [{ name, writtenAt: stats.mtimeMs }] : []))
    .sort((a, b) => b.writtenAt - a.writtenAt)
  const stale = newestFirst.filter(
    ({ writtenAt }, at) => at >= maxBreadcrumbs || Date.now() - writtenAt > maxBreadcrumbAgeMs,
  )
  await Promise.allSettled(stale.map(({ name }) => deleteBreadcrumb(folder, name)))
}
