import { resolve } from 'node:path'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { readOutsideText } from '#backend/foundation/files/outside-files.ts'
import type { Git } from '#backend/git/process/git.ts'
import type { FetchedCommit, KnownRemote } from '#backend/storage/tables/trusted-forks.ts'
import {
  findArrival,
  ownRemotesOf,
  parseFetchHead,
  parseSourceConfig,
  pullRefsOf,
  repositoryOf,
  strangersPullRefs,
  sourceConfigKeys,
  tellsOfMaking,
  upstreamSourceOf,
  type CodeSource,
  type RemoteSource,
} from './code-sources.ts'

/** Far more than a branch has of its own; only a repository that was never fetched has more. */
const maxCommits = 20_000
const walkMoves = ['log', '--walk-reflogs', '--max-count=5000', '--format=%H %P%x00%gs%x00%s'] as const
/** Limits the reflog to what came from elsewhere: a branch has much else in it, and there may be thousands. */
const onlyArrivals = [
  '--extended-regexp',
  String.raw`--grep-reflog=^(fetch|pull|merge|commit \(merge\))|FETCH_HEAD$|(Created from|Reset to|moving to|: checkout|moving from .* to) [^ ]+/`,
]

/** What is to be looked at: the checkout itself, or a commit that is to be checked out. */
export interface Revision {
  revision: string
  /** The branch whose upstream counts. */
  branch: string | undefined
}

/** What is known beside what git tells. */
interface SourceMemory {
  accounts: readonly string[]
  /** Keeps where a repository's remotes are, and answers all that it has had. */
  keepRemotes: (remotes: readonly KnownRemote[]) => readonly KnownRemote[]
  /** Keeps whose commits were fetched, and answers all that it has kept: git's own list lasts until the next fetch. */
  keepFetched: (commits: readonly FetchedCommit[]) => readonly FetchedCommit[]
}

/**
 * Finds whose code a checkout holds beside that of the repository's own people. What is on a branch of the repository
 * itself has been taken in by them, whoever wrote it; commits that were made here are the person's. Fails when git
 * does.
 */
export async function findCodeSources(
  git: Git,
  cwd: string,
  { accounts, keepRemotes, keepFetched, asked }: SourceMemory & { asked?: Revision },
): Promise<CodeSource[]> {
  const run = async (...args: string[]) =>
    (await git.run({ cwd, expectedExitCodes: [1] }, ...args)).stdout.replace(/\n$/, '')
  const [configText, revision, branch, gitDirs] = await Promise.all([
    run('config', '-z', '--get-regexp', sourceConfigKeys),
    run('rev-parse', '--verify', '--quiet', `${asked?.revision ?? 'HEAD'}^{commit}`),
    asked ? asked.branch : run('symbolic-ref', '--quiet', '--short', 'HEAD'),
    run('rev-parse', '--git-dir', '--git-common-dir'),
  ])
  const parsed = parseSourceConfig(configText, accounts)
  const knownRemotes = new Map(keepRemotes(parsed.remotes).map(({ name, url }) => [name, url]))
  const config = { ...parsed, knownRemotes }
  if (!revision && asked) throw new Error(`There is no commit ${asked.revision}.`)
  // Without a remote, there is no repository of which somebody else could have a copy.
  if (!revision || config.remotes.length === 0) return []

  const own = ownRemotesOf(config)
  const foreign = config.remotes.filter((remote) => !own.includes(remote))
  const pullRefs = [...own.flatMap(pullRefsOf), `${strangersPullRefs}*`]
  const [arrived, moves] = await Promise.all([
    listArrivals(run, foreign, pullRefs),
    // What lies on another branch may have been merged from there.
    run(...walkMoves, ...onlyArrivals, ...(asked ? [] : ['HEAD']), '--branches', '--'),
  ])
  const upstream = branch ? upstreamSourceOf(config, branch) : undefined
  const fetchHeads = [...new Set(gitDirs.split('\n'))].map((gitDir) => resolve(cwd, gitDir, 'FETCH_HEAD'))
  const lastFetches = await Promise.all(fetchHeads.map((path) => unlessMissing(readOutsideText(path))))
  const fetched = lastFetches.flatMap((text = '') => parseFetchHead(config, text))
  // A branch tells itself how it came to its commits.
  const placed = asked || branch ? [] : (await run(...walkPlaces, 'HEAD', '--')).split('\n').flatMap(parsePlace)
  const brought = moves.split('\n').flatMap((line) => {
    const [commits = '', message = '', subject = ''] = line.split('\0')
    const [commit = '', ...parents] = commits.split(' ')
    const arrival = findArrival(config, { commit, parents, message, subject })
    return arrival ? arrival.commits.map((each) => ({ commit: each, source: arrival.source })) : []
  })
  const hasFetched = fetched.some(({ source }) => source) || keepFetched([]).length > 0
  if (arrived.size === 0 && !upstream && brought.length === 0 && placed.length === 0 && !hasFetched) return []

  // Git forgets what to exclude after each pattern.
  const excluded = pullRefs.map((ref) => `--exclude=${ref}`)
  const ownRefs = ['--not', ...own.flatMap((remote) => [...excluded, refsOf(remote)])]
  const listBeyondOwn = async (commits: readonly string[], others: readonly string[] = []) =>
    (await run('rev-list', `--max-count=${maxCommits}`, ...commits, ...ownRefs, ...others, '--'))
      .split('\n')
      .filter(Boolean)
  const here = new Set(await listBeyondOwn([revision]))
  if (here.size === 0) return []

  const fetchedHere = fetched.flatMap(({ commit, source }) => (source && here.has(commit) ? { commit, source } : []))
  const broughtHere = brought.filter(({ commit }) => here.has(commit))
  const placedHere = placed.filter((commit) => here.has(commit))
  const isMadeAsked = fetchedHere.length > 0 || placedHere.length > 0 || broughtHere.some(({ source }) => !source)
  const made = isMadeAsked ? await listMade(run) : new Set()
  // What the person has published elsewhere is still theirs when it is fetched from there.
  const remembered = keepFetched(fetchedHere.filter(({ commit }) => !made.has(commit)))
  const named = [
    ...fetched.filter(({ source }) => !source),
    ...remembered,
    ...broughtHere.filter(({ source }) => source),
  ]
  const sources = new Set(named.flatMap(({ commit, source }) => (source && here.has(commit) ? source : [])))
  const known = new Set(named.map(({ commit }) => commit))
  for (const [source, commits] of arrived) {
    const theirs = await listBeyondOwn(commits)
    for (const commit of theirs) known.add(commit)
    // A rebase has made other commits of theirs, but the branch still follows them.
    if (theirs.length > 0 && (source === upstream || theirs.some((commit) => here.has(commit)))) sources.add(source)
  }
  const isNamedRemote = foreign.some(({ url }) => repositoryOf(url) === upstream)
  if (upstream && !isNamedRemote) sources.add(upstream)

  const nameless = broughtHere.flatMap(({ commit, source }) => (source ? [] : commit))
  if (placedHere.length > 0) {
    const nowhereElse = new Set(await listBeyondOwn([revision], ['--branches', '--tags']))
    nameless.push(...placedHere.filter((commit) => nowhereElse.has(commit)))
  }
  for (const commit of nameless) {
    if (!known.has(commit) && !made.has(commit)) sources.add(`commit ${commit.slice(0, 10)}`)
  }
  return [...sources]
}

/** Commits to which a detached head was moved by their hash alone, or with which its worktree began. */
const walkPlaces = ['log', '--walk-reflogs', '--format=%H%x00%gs'] as const
const parsePlace = (line: string): string[] => {
  const [commit = '', message] = line.split('\0')
  return message === '' || /^checkout: moving from \S+ to [\da-f]{7,}$/.test(message ?? '') ? [commit] : []
}

/** The commits that were made in this repository. */
async function listMade(run: (...args: string[]) => Promise<string>): Promise<Set<string>> {
  const log = await run('log', '--walk-reflogs', '--all', '--format=%H%x00%gs', '--')
  const entries = log.split('\n').map((line) => line.split('\0'))
  return new Set(entries.flatMap(([commit, message = '']) => (commit && tellsOfMaking(message) ? commit : [])))
}

const refsOf = ({ name }: Pick<RemoteSource, 'name'>) => `--glob=refs/remotes/${name}`

/** What fetches have brought of somebody else. What the person has only published there is their own. */
async function listArrivals(
  run: (...args: string[]) => Promise<string>,
  foreign: readonly RemoteSource[],
  pullRefs: readonly string[],
): Promise<Map<CodeSource, string[]>> {
  const arrived = new Map<CodeSource, string[]>()
  const [refs, log] = await Promise.all([
    run(
      'for-each-ref',
      '--format=%(refname)%00%(objectname)',
      ...foreign.map(({ name }) => `refs/remotes/${name}/`),
      ...pullRefs,
    ),
    run('log', '--walk-reflogs', '--format=%gD%x00%H%x00%gs', ...foreign.map(refsOf), '--glob=refs/none', '--'),
  ])
  const entries = log.split('\n').map((line) => line.split('\0'))
  for (const line of refs ? refs.split('\n') : []) {
    const [ref = '', tip = ''] = line.split('\0')
    const ofRef = entries.filter(([selector]) => selector?.replace(/@\{[^}]*\}$/, '') === ref)
    const fetched = ofRef.flatMap(([, commit = '', message]) => (message === 'update by push' ? [] : commit))
    const commits = ofRef.length > 0 ? fetched : [tip]
    const remote = foreign.find(({ name }) => ref.startsWith(`refs/remotes/${name}/`))
    const source = remote ? repositoryOf(remote.url) : `pull request ${/(\d+)(?:\/\w+)?$/.exec(ref)?.[1] ?? ref}`
    if (commits.length > 0) arrived.set(source, [...(arrived.get(source) ?? []), ...commits])
  }
  return arrived
}
