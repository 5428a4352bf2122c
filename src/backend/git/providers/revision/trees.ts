import { throwIfCancelled } from '#common/async/cancellation.ts'
import { stagedRevision, uncommittedRevision } from '#common/git/revisions.ts'
import { quotePath } from '#backend/git/parsers/path-quoting.ts'
import { parseLsFiles, parseTree } from '#backend/git/parsers/tree-entries.ts'
import { getRelativePath, resolvePath } from '#backend/git/paths.ts'
import { resolveGitDirUris } from '#backend/git/process/git-dir-files.ts'
import { literalPathspec, pathspecBatches, refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import type { SubProviderContext } from '../context.ts'
import { unlessMissingRevision } from '../failed-reads.ts'
import type { TreeReads } from './types.ts'

export function createTreeReads({ git, cache }: SubProviderContext): TreeReads {
  /** What git lists for the paths, or for everything, in as many runs as the command line needs. */
  async function list(cwd: string, args: string[], paths: readonly string[] | undefined, cancellation?: AbortSignal) {
    let output = ''
    for (const batch of paths ? pathspecBatches(paths, args) : [[]]) {
      const listing = await unlessMissingRevision(git.run({ cwd, cancellation }, ...args, '--', ...batch))
      output += listing?.stdout ?? ''
    }
    return output
  }

  const readIndex = async (cwd: string, paths: readonly string[], signal?: AbortSignal) =>
    parseLsFiles(await list(cwd, ['ls-files', '-z', '--stage'], paths, signal))

  /** One process hashes them all. It stops at what is no file, and a new one goes on behind that. */
  async function hashFiles(cwd: string, paths: readonly string[], cancellation?: AbortSignal) {
    const ids = new Map<string, string>()
    for (let rest = paths; rest.length > 0;) {
      // A line break in a name would otherwise shift every later id.
      const stdin = rest.map((path) => `${quotePath(path)}\n`).join('')
      const { stdout, exitCode } = await git.run(
        { cwd, stdin, cancellation, errors: 'ignore' },
        'hash-object',
        '--stdin-paths',
      )
      throwIfCancelled(cancellation)
      const hashed = stdout.split('\n').filter(Boolean)
      for (const [index, id] of hashed.entries()) ids.set(rest[index]!, id)
      const refused = rest[hashed.length]
      if (!exitCode || refused === undefined) break
      const commit = await readSubmoduleCommit(resolvePath(cwd, refused), cancellation)
      if (commit) ids.set(refused, commit)
      rest = rest.slice(hashed.length + 1)
    }
    return ids
  }

  async function readSubmoduleCommit(cwd: string, cancellation?: AbortSignal) {
    // In a plain folder git would answer for the repository around it.
    if (!(await resolveGitDirUris(cwd).catch(() => undefined))) return undefined
    const { stdout } = await git.run({ cwd, cancellation, errors: 'ignore' }, 'rev-parse', '--verify', '-q', 'HEAD')
    return stdout.trim()
  }

  const reads: TreeReads = {
    async exists(cwd, path, revisionOrOptions) {
      const revision = typeof revisionOrOptions === 'string' ? revisionOrOptions : ''
      const untracked = typeof revisionOrOptions === 'object' ? revisionOrOptions.untracked : undefined
      const flags = untracked ? (untracked === 'only' ? ['-o'] : ['-c', '-o']) : []
      if (revision === stagedRevision) flags.push('--stage')
      else if (revision && revision !== uncommittedRevision) flags.push(`--with-tree=${revision}`)
      const read = async () => (await git.run({ cwd }, 'ls-files', ...flags, '--', literalPathspec(path))).stdout !== ''
      // The cache does not learn of untracked files that come and go.
      const answer = untracked ? read() : cache.fileExistence.getOrCreate(cwd, `${path}\0${revision}\0`, read)
      return (await unlessMissingRevision(answer)) ?? false
    },

    async getBlobIds(repoPath, paths, source, signal) {
      if (source !== 'index') return hashFiles(repoPath, paths, signal)
      const ids = new Map<string, string>()
      for (const { path, oid } of await readIndex(repoPath, paths, signal)) ids.getOrInsert(path, oid)
      return ids
    },

    async getTreeEntryForRevision(cwd, given, revision) {
      if (!cwd || !given || !revision) return undefined
      const path = getRelativePath(given, cwd)
      // The listing begins with the folders that lead to the path.
      const isWanted = (entry: { path: string }) => entry.path === path
      if (revision !== stagedRevision)
        return (await reads.getTreeForRevision(cwd, revision, { paths: [path] })).find(isWanted)
      const oid = (await readIndex(cwd, [path])).find(isWanted)?.oid
      if (!oid) return undefined
      const { stdout } = await git.run({ cwd }, 'cat-file', '-s', oid)
      return { ref: revision, oid, path, size: Number(stdout), type: 'blob' }
    },

    async getTrackedFiles(repoPath, options, signal) {
      const output = repoPath ? await list(repoPath, ['ls-files', '-z'], options?.paths, signal) : ''
      return [...new Set(output.split('\0').filter(Boolean))]
    },

    async getTreeForRevision(repoPath, revision, options, signal) {
      refuseOptionLike(revision)
      const entries = parseTree(await list(repoPath, ['ls-tree', '-lrtz', revision], options?.paths, signal), revision)
      return [...new Map(entries.map((entry) => [entry.path, entry])).values()]
    },

    getEmptyTreeSha: (cwd) =>
      cache.emptyTreeSha.getOrCreate(cwd, async () =>
        (await git.run({ cwd, stdin: '' }, 'hash-object', '-t', 'tree', '--stdin')).stdout.trim(),
      ),
  }
  return reads
}
