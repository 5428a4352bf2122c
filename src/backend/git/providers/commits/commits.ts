/*
 * Assembles the commit part of the git provider from three groups of reads, and adds the one write
 * that is defined here, which makes a commit object from an existing tree. The context goes to
 * each group, and the write uses its `git` to run `commit-tree`.
 */
import { refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import type { SubProviderContext } from '../context.ts'
import { throwIfSigningError } from '../operations/signing-failure.ts'
import { createAncestryReads } from './ancestry.ts'
import { createLogReads } from './logs.ts'
import { createPatchIdReads } from './patch-ids.ts'
import type { CommitsGitSubProvider, NewCommitIdentity } from './types.ts'

function identityEnvironment(role: 'AUTHOR' | 'COMMITTER', identity: NewCommitIdentity | undefined): NodeJS.ProcessEnv {
  if (!identity) return {}
  const { name, email, date } = identity
  // A string date goes to git as it is. Without a date, spreading `undefined` below adds no
  // variable.
  const dated = date && { [`GIT_${role}_DATE`]: date instanceof Date ? date.toISOString() : date }
  return { [`GIT_${role}_NAME`]: name, [`GIT_${role}_EMAIL`]: email, ...dated }
}

export function createCommitsSubProvider(context: SubProviderContext): CommitsGitSubProvider {
  const { git } = context
  return {
    ...createLogReads(context),
    ...createAncestryReads(context),
    ...createPatchIdReads(context),

    async createCommitFromTree(repoPath, tree, { message, parents = [], sign, author, committer }, cancellation) {
      // These values become arguments of their own, so one that git could read as an option must
      // be refused before the command is built.
      refuseOptionLike(tree, ...parents)
      const args = [
        'commit-tree',
        tree,
        ...parents.flatMap((parent) => ['-p', parent]),
        ...(sign ? ['-S'] : []),
        '-F',
        '-',
      ]
      // Ends the text with a newline, so 'fix' is sent as 'fix\n', while an empty message stays
      // empty.
      const stdin = message === '' || message.endsWith('\n') ? message : `${message}\n`
      const env = { ...identityEnvironment('AUTHOR', author), ...identityEnvironment('COMMITTER', committer) }
      try {
        const { stdout } = await git.run({ cwd: repoPath, stdin, stdinEncoding: 'utf8', env, cancellation }, ...args)
        return stdout.trim()
      } catch (err) {
        // This throws when the failure comes from signing. Otherwise control goes on to rethrow
        // the original error.
        if (sign) await throwIfSigningError(context, { repoPath, args: ['commit-tree'] }, err, sign)
        throw err
      }
    },
  }
}
