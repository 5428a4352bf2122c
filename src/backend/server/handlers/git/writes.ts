/*
 * Turns git requests from pages into calls on the git service, with zod schemas checking the
 * arguments first. Many methods hand `checked` the service function itself; these are read off
 * `git` once, when the handlers are created, and lose their `this`, so the service functions must
 * not rely on it. Others are wrapped in an arrow function, mostly to append `currentCaller()`,
 * which is then read anew for each request and never taken from the arguments. Commit options take
 * a path of their own: they arrive as unknown and go through `parseCommitOptions` before the
 * service is called.
 */
import { z } from 'zod'
import { invalidRequest } from '#common/server/coded-error.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id, optional, orNull } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'
import { seen, seenFiles } from '../seen-files.ts'
import { currentCaller } from './current-caller.ts'

/**
 * An empty array passes, so it reaches the service as a given list with nothing in it, which is
 * not the same as `unstage` getting no list at all. `readonly()` also freezes the parsed array, so
 * a service function that sorts or pushes in place would throw.
 */
const ids = z.array(id).readonly()
/**
 * Leaving the flag out gives undefined rather than false, so the default is left to the service.
 * Strings such as "true" and null are refused, as nothing is coerced.
 */
const flag = z.boolean().optional()
/**
 * What the caller believes the repository holds, shared by `commit` and `continueOperation`. It
 * may be missing as a whole, but once given it needs `stagedPaths`, even if empty, while `headSha`
 * may still be absent.
 */
const expected = z.object({ stagedPaths: z.array(id), headSha: id.optional(), files: seenFiles }).optional()
/**
 * Zod drops keys that an object schema doesn't name, so a new commit option must be added here or
 * it vanishes without an error before `git.commit` sees it.
 */
const commitOptions = z.object({ amend: flag, expected })

/**
 * `commit` declares its options as `z.unknown()`, which lets any value through `checked`, so this
 * is where they get their shape. It runs while the arguments of `git.commit` are being evaluated,
 * so malformed options throw before the commit starts.
 */
function parseCommitOptions(given: unknown) {
  const { data, success } = optional(commitOptions).safeParse(given)
  // Besides refusing the request with a message of its own, this throw narrows `data` to the
  // parsed type for the return below.
  if (!success) throw invalidRequest('Malformed commit options')
  return data
}

/**
 * `kind` takes just these three words, so another one is refused instead of falling back to a
 * default. With `kind` left out, the service gets undefined and decides for itself.
 */
const discardOptions = z.object({ kind: z.enum(['unstaged', 'staged', 'all']).optional(), permanent: flag, seen })
/**
 * A lease is all or nothing apart from `localSha`: the branch, its remote counterpart and the
 * expected upstream sha must come together, so `git.push` never gets one with, say, the sha
 * missing.
 */
const lease = z.object({ branch: id, remote: id, remoteBranch: id, expectedUpstreamSha: id, localSha: id.optional() })
/**
 * Either a plain yes or no, or an exact target. `true` passes and so does `{ remote: 'origin',
 * branch: 'topic' }`, but `{ remote: 'origin' }` matches neither form and is refused.
 */
const publish = z.union([z.boolean(), z.object({ remote: id, branch: id })]).optional()
/**
 * Each field is checked by itself and no rule here ties them together. A request with both `force`
 * and `lease`, or with a `branch` that differs from `lease.branch`, reaches `git.push` as sent.
 */
const pushOptions = z.object({ branch: id.optional(), force: flag, publish, lease: lease.optional() })

/** Requests for committing, discarding, merging, and exchanging commits with remotes. */
export const createGitWriteHandlers = ({ git }: Pick<BackendServices, 'git'>) =>
  ({
    commit: checked([id, z.string(), z.unknown()], (repoPath, message, options) =>
      git.commit(repoPath, message, parseCommitOptions(options), currentCaller()),
    ),
    cancelCommit: checked([id], git.cancelCommit),
    stopRemoteWork: checked([id], git.stopRemoteWork),
    provideGpgPassphrase: checked([id, orNull(z.string())], git.provideGpgPassphrase),
    getLastCommit: checked([id], git.getLastCommit),
    isHeadPushed: checked([id], git.isHeadPushed),
    unstage: checked([id, optional(ids)], git.unstage),
    discard: checked([id, ids, optional(discardOptions)], git.discard),

    merge: checked([id, id], (repoPath, branch) => git.merge(repoPath, branch, currentCaller())),
    rebase: checked([id, id], (repoPath, upstream) => git.rebase(repoPath, upstream, currentCaller())),
    getOperationStatus: checked([id], git.getOperationStatus),
    abortOperation: checked([id], git.abortOperation),
    continueOperation: checked([id, optional(z.object({ expected }))], (repoPath, options) =>
      git.continueOperation(repoPath, options ?? {}, currentCaller()),
    ),
    getConflictingFiles: checked([id], git.getConflictingFiles),
    conflictMarkers: checked([id, ids], git.conflictMarkers),

    push: checked([id, optional(pushOptions)], git.push),
    pull: checked([id], (repoPath) => git.pull(repoPath, currentCaller())),
    fetch: checked([id], (repoPath) => git.fetch(repoPath, 'user')),
    fetchRepoRemotes: checked([ids, z.enum(['user', 'unattended'])], (repoIds, intent) =>
      git.fetchRepoRemotes(repoIds, intent),
    ),
    getPublishTarget: checked([id], git.getPublishTarget),
    getDefaultBranch: checked([id], async (repoPath) => (await git.getDefaultBranch(repoPath)) ?? null),
  }) satisfies HandlerSet<'git'>
