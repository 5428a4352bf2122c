import { throwIfCancelled } from '#common/async/cancellation.ts'
import {
  isSha,
  isUncommittedRevision,
  missingRevision,
  stagedRevision,
  uncommittedRevision,
} from '#common/git/revisions.ts'
import { classifyGitOperationFailure } from '#backend/git/errors/classify-failure.ts'
import { ShowError } from '#backend/git/errors/ref-errors.ts'
import { createLogParserWithFiles } from '#backend/git/parsers/log.ts'
import { getRelativePath } from '#backend/git/paths.ts'
import { isPassThroughError } from '#backend/git/process/errors.ts'
import { logReadConfigs } from '#backend/git/process/read-configs.ts'
import { literalPathspec, refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import type { SubProviderContext } from '../context.ts'
import { unlessMissingRevision } from '../failed-reads.ts'
import { filterGitReadError } from './read-errors.ts'
import { createTreeReads } from './trees.ts'
import type { ContentOptions, ResolvedRevision, RevisionGitSubProvider } from './types.ts'

const fileVersionParser = createLogParserWithFiles({ sha: '%H' })

export function createRevisionSubProvider(context: SubProviderContext): RevisionGitSubProvider {
  const { git, cache, provider } = context
  const trees = createTreeReads(context)

  async function getRevisionContent(repoPath: string, path: string, revision: string, options: ContentOptions = {}) {
    if (revision === uncommittedRevision) throw new Error(`ref=${revision} is uncommitted`)
    refuseOptionLike(revision)
    const { literalPath, stored, errors, cancellation } = options
    const rev = revision === stagedRevision ? ':' : revision
    const object = `${rev.endsWith(':') ? rev : `${rev}:`}./${literalPath ? path : getRelativePath(path, repoPath)}`
    const args = ['show', ...(stored ? [] : ['--textconv']), object, '--']
    try {
      return (await git.run({ cwd: repoPath, configs: logReadConfigs, encoding: 'buffer', cancellation }, ...args))
        .stdout
    } catch (err) {
      if (isPassThroughError(err)) throw err
      const error = classifyGitOperationFailure(
        'show',
        err,
        (reason) =>
          new ShowError({ reason: reason ?? 'other', rev, path, gitCommand: { repoPath, args } }, err as Error),
      )
      const isAbsent = error.details.reason !== 'other'
      if (isAbsent && rev === ':') return getRevisionContent(repoPath, path, 'HEAD:', options)
      if (errors === 'throw') throw error
      if (isAbsent) return undefined
      filterGitReadError(err, 'showContent')
      return Buffer.alloc(0)
    }
  }

  async function resolve(cwd: string, revision: string, path?: string, force?: boolean): Promise<ResolvedRevision> {
    if (path === undefined) {
      return { sha: (await provider.refs.validateReference(cwd, revision, { force })) ?? missingRevision, revision }
    }
    if (isUncommittedRevision(revision)) {
      const isThere = await trees.exists(cwd, path, revision === stagedRevision ? revision : { untracked: 'include' })
      return { sha: isThere ? revision : missingRevision, revision, path }
    }
    const args = ['log', ...fileVersionParser.arguments, '-n1', '--follow', revision, '--', literalPathspec(path)]
    const [commit] = fileVersionParser.parse((await git.run({ cwd, configs: logReadConfigs }, ...args)).stdout)
    return { sha: commit?.sha ?? missingRevision, revision, path: commit?.files[0]?.path ?? path }
  }

  return {
    ...trees,
    getRevisionContent,

    async showContentCore(repoPath, path, revision, options) {
      const bytes = await getRevisionContent(repoPath, path, revision, options)
      return bytes && new TextDecoder(options?.encoding ?? 'utf8', { ignoreBOM: true }).decode(bytes)
    },

    async resolveShas(cwd, candidates, cancellation) {
      const { prefixes = [], names = [] } = Object.groupBy(candidates, (text) =>
        /^[0-9a-f]{4,40}$/i.test(text) ? 'prefixes' : 'names',
      )
      if (prefixes.length === 0) return new Set(names)
      const options = { cwd, cancellation, errors: 'ignore' } as const
      const objects = await git.run(options, 'rev-parse', ...prefixes.map((prefix) => `--disambiguate=${prefix}`))
      const types = await git.run(
        { ...options, stdin: objects.stdout },
        'cat-file',
        '--batch-check=%(objectname) %(objecttype)',
      )
      throwIfCancelled(cancellation)
      return new Set([...names, ...(types.stdout.match(/^\S+(?= commit$)/gm) ?? [])])
    },

    async resolveRevision(repoPath, revision, given, { force } = {}) {
      const isResolved = given === undefined && (isSha(revision) || revision.endsWith('^3'))
      if (!revision || revision === missingRevision || isResolved) return { sha: revision, revision }
      refuseOptionLike(revision)
      const path = given === undefined ? undefined : getRelativePath(given, repoPath)
      const read = () => resolve(repoPath, revision, path, force)
      if (isUncommittedRevision(revision)) return read()
      const key = path === undefined ? revision : `${revision}|${path}`
      if (force) cache.resolvedRevisions.delete(repoPath, key)
      const resolved = await unlessMissingRevision(cache.resolvedRevisions.getOrCreate(repoPath, key, read))
      return resolved ?? { sha: missingRevision, revision }
    },
  }
}
