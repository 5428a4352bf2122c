import { refChangeKind, type RepositoryChange } from '#backend/git/cache/changes.ts'
import { headsPrefix, remotesPrefix } from '#backend/git/records/ref-names.ts'
import type { SubProviderContext } from '../context.ts'

/** The refs that a fetch can write, as they were before it. */
export interface FetchSnapshot {
  patterns: string[]
  /** Undefined when they could not be read. */
  before: Map<string, string> | undefined
}

export interface MovedRefs {
  /** Changed, new or gone. Absent when they are too many to name. */
  refs?: string[]
  kinds: RepositoryChange[]
}

const defaultPatterns = ['refs/remotes', 'refs/heads']
const maxNamedRefs = 500

/** What a refspec writes to, as a pattern of `for-each-ref`, where a folder stands for all that is below it. */
export function refspecDestination(refspec: string): string | undefined {
  const destination = refspec.split(':')[1]
  if (!destination) return undefined
  const full = destination.startsWith('refs/')
    ? destination
    : `refs/${/^(?:heads|tags|remotes)\//.test(destination) ? '' : 'heads/'}${destination}`
  return full.replace(/\/[^/]*\*.*$/, '')
}

const readFetchRefspecs = ({ provider }: SubProviderContext, repoPath: string) =>
  provider.config.getConfigRegexAll(repoPath, String.raw`^remote\..+\.fetch$`).catch(() => undefined)

/**
 * Whether fetches write nothing but copies of the remotes' refs. In a clone that mirrors its remote, a prune would take the
 * branches that were made here, also those that are checked out.
 */
export async function fetchesOnlyCopies(context: SubProviderContext, repoPath: string): Promise<boolean> {
  const refspecs = await readFetchRefspecs(context, repoPath)
  const destinations = [...(refspecs?.values() ?? [])].flat().flatMap((refspec) => refspecDestination(refspec) ?? [])
  return refspecs !== undefined && destinations.every((folder) => `${folder}/`.startsWith(remotesPrefix))
}

/**
 * What to fetch from each remote that the clone mirrors. Its own refspecs move local branches to where the remote's are, and
 * commits that were never pushed would be on no branch.
 */
export async function readMirrorRefspecs(context: SubProviderContext, repoPath: string) {
  const overwrites = (refspec: string) => {
    const folder = `${refspecDestination(refspec)}/`
    return folder.startsWith(headsPrefix) || headsPrefix.startsWith(folder)
  }
  const mirrors = new Map<string | undefined, string[]>()
  for (const [key, refspecs] of (await readFetchRefspecs(context, repoPath)) ?? []) {
    const overwriting = refspecs.filter(overwrites)
    if (overwriting.length === 0) continue
    // Without its plus, a refspec only moves branches forward. Of two that name the same branch, git obeys the first.
    const sparing = overwriting.map((refspec) => refspec.replace(/^\+/, '').replaceAll('refs/*', `${headsPrefix}*`))
    mirrors.set(key.slice('remote.'.length, -'.fetch'.length), [...sparing, ...refspecs])
  }
  return mirrors
}

async function getFetchSnapshotPatterns(
  context: SubProviderContext,
  repoPath: string,
  remote: string | undefined,
  refspecs: readonly string[],
  extra: readonly string[],
) {
  const configured = await readFetchRefspecs(context, repoPath)
  const values = configured?.get(`remote.${remote}.fetch`) ?? [...(configured?.values() ?? [])].flat()
  const patterns = new Set([
    ...(configured ? [] : defaultPatterns),
    ...extra,
    ...[...refspecs, ...values].flatMap((refspec) => refspecDestination(refspec) ?? []),
  ])
  return [...patterns].filter((pattern) => !patterns.values().some((folder) => pattern.startsWith(`${folder}/`)))
}

async function snapshotRefs({ git }: SubProviderContext, repoPath: string, patterns: string[], correlationKey: string) {
  const format = '--format=%(refname)%00%(objectname)%00%(symref)'
  const result = await git
    .run({ cwd: repoPath, errors: 'ignore', correlationKey }, 'for-each-ref', format, ...patterns)
    .catch(() => undefined)
  if (result?.exitCode !== 0) return undefined
  const snapshot = new Map<string, string>()
  for (const line of result.stdout.split('\n')) {
    const end = line.indexOf('\0')
    if (end > 0) snapshot.set(line.slice(0, end), line.slice(end + 1).trim())
  }
  return snapshot
}

export async function takeFetchSnapshot(
  context: SubProviderContext,
  repoPath: string,
  { remote, refspecs = [], extra = [] }: { remote?: string; refspecs?: readonly string[]; extra?: readonly string[] },
): Promise<FetchSnapshot> {
  // Every fetch brings along the tags that point into what it fetched.
  const patterns = await getFetchSnapshotPatterns(context, repoPath, remote, refspecs, ['refs/tags', ...extra])
  return { patterns, before: await snapshotRefs(context, repoPath, patterns, 'fetch-before') }
}

/** Undefined when no comparison is possible. */
export async function getMovedRefsSince(
  context: SubProviderContext,
  repoPath: string,
  { patterns, before }: FetchSnapshot,
): Promise<MovedRefs | undefined> {
  const after = before && (await snapshotRefs(context, repoPath, patterns, 'fetch-after'))
  if (!before || !after) return undefined
  const refs = [...new Set([...before.keys(), ...after.keys()])].filter((ref) => before.get(ref) !== after.get(ref))
  const kinds = [...new Set(refs.flatMap((ref) => refChangeKind(ref) ?? []))]
  return refs.length > maxNamedRefs ? { kinds } : { refs, kinds }
}

/**
 * A page in place of git's answer, such as the one on which a hotel's network wants a sign-in, can pass for a remote without
 * branches, and a prune takes all that is known of them. Brings them back, and answers the remote's name.
 */
export async function restoreEmptiedRemote(
  context: SubProviderContext,
  repoPath: string,
  { patterns, before }: FetchSnapshot,
): Promise<string | undefined> {
  const after = before && (await snapshotRefs(context, repoPath, patterns, 'fetch-emptied'))
  if (!before || !after) return undefined
  let emptied: string | undefined
  for (const { name, urls } of await context.provider.remotes.getRemotes(repoPath)) {
    const listBranches = (refs: ReadonlyMap<string, string>) =>
      [...refs].flatMap(([ref, value]) => {
        const [sha, symref] = value.split('\0')
        return ref.startsWith(`${remotesPrefix}${name}/`) && !symref ? [`create ${ref} ${sha}\n`] : []
      })
    const known = listBranches(before)
    const isWeb = urls.some(({ url }) => /^https?:/i.test(url))
    if (!isWeb || known.length === 0 || listBranches(after).length > 0) continue
    await context.git.run({ cwd: repoPath, stdin: known.join('') }, 'update-ref', '--stdin')
    emptied = name
  }
  return emptied
}
