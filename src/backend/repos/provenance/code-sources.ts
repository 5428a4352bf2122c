/** A repository's configuration, as far as it says where code comes from. */
export interface SourceConfig {
  /** In the order in which they were added. */
  remotes: RemoteSource[]
  /** The addresses of all that the repository has ever had, by their names. */
  knownRemotes: ReadonlyMap<string, string>
  branches: Map<string, { remote?: string; merge?: string; pushremote?: string }>
  /** The person's own accounts at git hosts, as `github.com/ada`. */
  accounts: ReadonlySet<string>
}

export interface RemoteSource {
  name: string
  url: string
  /** The remote's refspecs. */
  fetch: string[]
}

/** Somebody else's code: `host/owner/repository`, or what else names where it was fetched from. */
export type CodeSource = string

export const sourceConfigKeys = String.raw`^(remote\..*\.(url|fetch)|branch\..*\.(remote|merge|pushremote))$`

/** Reads `git config -z --get-regexp`. */
export function parseSourceConfig(
  output: string,
  accounts: readonly string[] = [],
): Omit<SourceConfig, 'knownRemotes'> {
  const remotes = new Map<string, RemoteSource>()
  const branches: SourceConfig['branches'] = new Map()
  for (const entry of output.split('\0')) {
    const [, section, name = '', key = '', value = ''] = /^(remote|branch)\.(.*)\.(\w+)\n(.*)$/s.exec(entry) ?? []
    if (section === 'branch') branches.getOrInsertComputed(name, () => ({}))[key as 'remote'] = value
    if (section !== 'remote') continue
    const remote = remotes.getOrInsertComputed(name, () => ({ name, url: '', fetch: [] }))
    if (key === 'url') remote.url ||= value
    else remote.fetch.push(value)
  }
  return { remotes: [...remotes.values()], branches, accounts: new Set(accounts.map((each) => each.toLowerCase())) }
}

/** Names the repository of an address, alike for HTTPS and SSH: `host/owner/repository`. */
export const repositoryOf = (address: string): string =>
  address
    .toLowerCase()
    .replace(/^(?:[a-z+]+:\/\/(?:[^/@]*@)?([^/:]*)(?::\d+)?\/|(?:[^/@]*@)?([^/:]+):\/?)/, '$1$2/')
    .replace(/(?:\.git)?\/*$/, '')

/** A folder of this machine. */
const isLocal = (address: string): boolean =>
  /^(?:file:|[./~]|[a-z]:[\\/]|\\)/i.test(address) || !/^[^/]*:/.test(address)

const ownerOf = (address: string) => repositoryOf(address).split('/').slice(0, -1).join('/')

const firstRemoteOf = ({ remotes }: Pick<SourceConfig, 'remotes'>) =>
  remotes.find(({ name }) => name === 'origin') ?? remotes[0]

const isOfOwnPeople = (config: SourceConfig, url: string): boolean =>
  isLocal(url) || config.accounts.has(ownerOf(url)) || ownerOf(url) === ownerOf(firstRemoteOf(config)?.url ?? '')

/** The remotes of those whom the person trusts with the repository. All others are somebody else's copies of it. */
export const ownRemotesOf = (config: SourceConfig): RemoteSource[] =>
  config.remotes.filter(
    ({ name, url }) =>
      // By custom, `upstream` is what one's own copy was made of.
      name === firstRemoteOf(config)!.name || name === 'upstream' || isOfOwnPeople(config, url),
  )

/** Undefined for the repository's own people. */
function strangerAt(config: SourceConfig, nameOrUrl: string): CodeSource | undefined {
  const url =
    config.remotes.find(({ name }) => name === nameOrUrl)?.url ?? config.knownRemotes.get(nameOrUrl) ?? nameOrUrl
  const isOwn = ownRemotesOf(config).some((each) => repositoryOf(each.url) === repositoryOf(url))
  return isOwn || isOfOwnPeople(config, url) ? undefined : repositoryOf(url)
}

/** Where a remote's pull requests arrive, of which anybody may have written the code. */
export const pullRefsOf = ({ fetch }: RemoteSource): string[] =>
  fetch.flatMap((refspec) => {
    const [from = '', to] = refspec.replace(/^\+/, '').split(':')
    return to && !/^refs\/(?:heads|tags)\//.test(from) ? [to] : []
  })

/** Where automations keep the pull requests of which they don't know that the repository's own people wrote them. */
export const strangersPullRefs = 'refs/orvane/strangers-pull/'

const pullRequestPattern = /\b(?:pull|pulls|merge-requests|pull-requests)\/(\d+)\b/

const pullRequestSource = (number: string): CodeSource => `pull request ${number}`

/** Finds whose code a branch follows, when it isn't the repository's own. */
export function upstreamSourceOf(config: SourceConfig, branch: string): CodeSource | undefined {
  const { remote = '', merge = '', pushremote = '' } = config.branches.get(branch) ?? {}
  const [, number] = pullRequestPattern.exec(merge) ?? []
  const ofPullRequest = () => strangerAt(config, pushremote) ?? pullRequestSource(number!)
  // Programs that check out a pull request note there where its author takes changes.
  return strangerAt(config, remote) ?? (number === undefined ? undefined : ofPullRequest())
}

/**
 * Finds whose code a fetch by address brought, in the words that git keeps of it: `branch 'topic' of
 * github.com:eve/shop`.
 */
function fetchedSourceOf(config: SourceConfig, words: string): { source: CodeSource | undefined } | undefined {
  const [, ref = '', url] = /^(?:(.*) of )?(\S+)$/.exec(words) ?? []
  if (url === undefined) return undefined
  const [, number] = pullRequestPattern.exec(ref) ?? []
  return { source: strangerAt(config, url) ?? (number === undefined ? undefined : pullRequestSource(number)) }
}

/** What stands before the names of branches, commits and remotes in the reflog. */
const placedPattern =
  /^(?:branch: (?:Created from|Reset to)|merge|reset: moving to|rebase[^:]*: checkout|checkout: moving from \S+ to) (?:refs\/remotes\/)?([^\s/]+)\/./

/**
 * Finds whose code an entry of the reflog brought, when it names somebody else; git writes the command there that ran.
 */
function reflogSourceOf(config: SourceConfig, message: string): CodeSource | undefined {
  // Behind the colon stands what came of it, which may be the subject of a commit.
  const [action = '', outcome = ''] = message.split(/: (.*)/s)
  const removed = /^Created from refs\/remotes\/([^/]+)\//.exec(action === 'branch' ? outcome : '')?.[1]
  const [, , given] = /^(fetch|pull)(?: -\S+)* ([^\s(-]\S*)/.exec(action) ?? []
  // While a remote is there, its own branches tell what came from it.
  const [, named = ''] = placedPattern.exec(message) ?? []
  const isRemoved = config.knownRemotes.has(named) && !config.remotes.some(({ name }) => name === named)
  const from = given ?? (isRemoved ? named : removed)
  if (from === undefined) return undefined
  const [, number] = pullRequestPattern.exec(action) ?? []
  const isKnown = config.knownRemotes.has(from) || /^(origin|upstream)$/.test(from)
  // The name of a remote that was removed since looks like a folder.
  const isGone = !isKnown && /^[\w-]+$/.test(from)
  return (isGone ? from : strangerAt(config, from)) ?? (number === undefined ? undefined : pullRequestSource(number))
}

/** An entry of the reflog, with the commit that it led to. */
export interface HeadMove {
  commit: string
  parents: string[]
  message: string
  subject: string
}

/** Commits that came from elsewhere. Without a source, git has not kept from where. */
export interface Arrival {
  commits: string[]
  source: CodeSource | undefined
}

/** Undefined when the entry brought nothing from elsewhere, or only from the repository's own people. */
export function findArrival(
  config: SourceConfig,
  { commit, parents, message, subject }: HeadMove,
): Arrival | undefined {
  // A merge is the person's own commit, unless they were only moved to it; what it has merged may be known by now.
  const isMerge = parents.length > 1 && /^(?:merge|pull|commit \(merge\))(?!.*: Fast-forward$)/.test(message)
  const commits = isMerge ? parents.slice(1) : [commit]
  const source = reflogSourceOf(config, message)
  if (source) return { commits, source }
  const [, words = ''] = /^Merge (.* of \S+|\S+:\S+)(?: into \S+)?$/.exec(isMerge ? subject : '') ?? []
  const fetched = fetchedSourceOf(config, words)
  if (fetched) return fetched.source ? { commits, source: fetched.source } : undefined
  // Where `FETCH_HEAD` is merged, git notes the commit in place of the name.
  return /^merge [\da-f]{40,}:|\bFETCH_HEAD$/.test(message) ? { commits, source: undefined } : undefined
}

/** Whether an entry of the reflog tells that its commit was made in this repository. */
export const tellsOfMaking = (message: string): boolean =>
  /^(?:am|cherry-pick|commit|revert)\b|\((?!start|finish|abort)[a-z]+\): |: Merge made/.test(message)

/** What the last fetch brought, from git's file `FETCH_HEAD`. Without a source, it is of the repository's own people. */
export const parseFetchHead = (config: SourceConfig, text: string) =>
  text.split('\n').flatMap((line) => {
    const [commit = '', , words = ''] = line.split('\t')
    const fetched = fetchedSourceOf(config, words)
    return fetched ? [{ commit, ...fetched }] : []
  })
