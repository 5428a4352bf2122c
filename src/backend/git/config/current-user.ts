/*
 * Finds the name and email of the user for a repository path and keeps the answer per path in
 * `cache.currentUser`. A lookup goes from the cache, past a record of recent failures, to the
 * config keys, then to the environment, and last through the mailmap. A failed read is logged and
 * held off for a while instead of cached, and the caller gets undefined.
 */
import { hostname, userInfo } from 'node:os'
import { isCancellation } from '#common/async/cancellation.ts'
import { HoldOffMap } from '#common/collections/hold-off-map.ts'
import { logFailure } from '../process/failure-level.ts'
import type { SubProviderContext } from '../providers/context.ts'
import type { GitConfig, GitUser } from './types.ts'

const failureHoldOffMs = 30_000

export function createCurrentUserReader({ git, cache }: SubProviderContext, config: GitConfig) {
  /** Path to the drop stamp of the read that failed. */
  const failedUserReads = new HoldOffMap<string, number>(failureHoldOffMs, 100)

  async function readUser(path: string): Promise<GitUser | null> {
    const keys = await config.getConfigRegex(path, String.raw`^user\.(name|email)$`)
    // One key is enough to pass over the environment: with only `user.name` set to Ann, the email
    // stays undefined and the contact becomes `Ann <>`.
    const user = keys.size > 0 ? { name: keys.get('user.name'), email: keys.get('user.email') } : userOfEnvironment()
    if (!user) return null
    const contact = `${user.name ?? ''} <${user.email ?? ''}>`.trim()
    // On standard input, where a name that begins with a dash is no option.
    const { stdout } = await git.run({ cwd: path, errors: 'ignore', stdin: `${contact}\n` }, 'check-mailmap', '--stdin')
    // Output equal to the contact, or none at all, leaves `email` undefined, so the user stands as
    // configured. A mapped `Ann Lee <a@b>` splits into `Ann Lee` and `a@b`.
    const [, name, email] = (stdout.trim() !== contact && /^(.*?) ?<(.*)>$/.exec(stdout.trim())) || []
    return email === undefined ? user : { name, email }
  }

  return async function getCurrentUser(path: string): Promise<GitUser | undefined> {
    if (!path) return undefined
    await cache.validateBeforeRead(path)
    // A cached null means that no user was found, which `has` tells apart from a path not read
    // yet.
    if (cache.currentUser.has(path)) return cache.currentUser.get(path) ?? undefined
    const isDroppedSince = (stamp: number) => cache.isDroppedSince('currentUser', path, stamp)
    const failedAt = failedUserReads.get(path)
    if (failedAt !== undefined && !isDroppedSince(failedAt)) return undefined
    failedUserReads.release(path)

    // Taken before the read, so that a drop while git runs keeps the outdated answer, or the
    // outdated failure, from being recorded.
    const stamp = cache.getDropStamp()
    try {
      const user = await readUser(path)
      if (!isDroppedSince(stamp)) cache.currentUser.set(path, user)
      return user ?? undefined
    } catch (err) {
      if (isCancellation(err)) return undefined
      if (!isDroppedSince(stamp)) failedUserReads.hold(path, stamp)
      logFailure(err)
      return undefined
    }
  }
}

function userOfEnvironment(): GitUser | undefined {
  const { GIT_AUTHOR_NAME, GIT_COMMITTER_NAME, GIT_AUTHOR_EMAIL, GIT_COMMITTER_EMAIL, EMAIL } = process.env
  const name = GIT_AUTHOR_NAME || GIT_COMMITTER_NAME || systemUserName()
  return name ? { name, email: GIT_AUTHOR_EMAIL || GIT_COMMITTER_EMAIL || EMAIL || `${name}@${hostname()}` } : undefined
}

function systemUserName(): string | undefined {
  try {
    return userInfo().username
  } catch {
    // In a container, the user may have no entry.
    return undefined
  }
}
