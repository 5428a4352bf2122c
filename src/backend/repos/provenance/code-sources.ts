/** A repository's configuration, as far as it says where code comes from. */
export interface SourceConfig {
  /** In the order in which they were added. */
  remotes: RemoteSource[]
  branches: Map<string, { remote?: string; merge?: string; pushremote?: string }>
}

export interface RemoteSource {
  name: string
  url: string
  /** Its refspecs. */
  fetch: string[]
}

/** Somebody else's code: `host/owner/repository`, or what else names where it was fetched from. */
export type CodeSource = string

export const sourceConfigKeys = String.raw`^(remote\..*\.(url|fetch)|branch\..*\.(remote|merge|pushremote))$`

/** Reads `git config -z --get-regexp`. */
export function parseSourceConfig(output: string): SourceConfig {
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
  return { remotes: [...remotes.values()], branches }
}

/** The same for a repository's HTTPS and SSH addresses: `host/owner/repository`. */
export const repositoryOf = (address: string): string =>
  address
    .toLowerCase()
    .replace(/^(?:[a-z+]+:\/\/(?:[^/@]*@)?([^/:]*)(?::\d+)?\/|(?:[^/@]*@)?([^/:]+):\/?)/, '$1$2/')
    .replace(/(?:\.git)?\/*$/, '')

/** A folder of this machine. */
const isLocal = (address: string): boolean =>
  /^(?:file:|[./~]|[a-z]:[\\/]|\\)/i.test(address) || !/^[^/]*:/.test(address)

const ownerOf = (address: string) => repositoryOf(address).split('/').slice(0, -1).join('/')

/** The remotes of those whom the person trusts with the repository. All others are somebody else's copies of it. */
export function ownRemotesOf({ remotes }: SourceConfig): RemoteSource[] {
  const first = remotes.find(({ name }) => name === 'origin') ?? remotes[0]
  return remotes.filter(
    ({ name, url }) =>
      // By custom, `upstream` is what one's own copy was made of.
      name === first!.name || name === 'upstream' || isLocal(url) || ownerOf(url) === ownerOf(first!.url),
  )
}

/** Where a remote's pull requests arrive, of which anybody may have written the code. */
export const pullRefsOf = ({ fetch }: RemoteSource): string[] =>
  fetch.flatMap((refspec) => {
    const [from = '', to] = refspec.replace(/^\+/, '').split(':')
    return to && !/^refs\/(?:heads|tags)\//.test(from) ? [to] : []
  })

const pullRequestPattern = /\b(?:pull|pulls|merge-requests|pull-requests)\/(\d+)\b/

const pullRequestSource = (number: string): CodeSource => `pull request ${number}`

/** Whose code a branch follows, when it isn't the repository's own. */
export function upstreamSourceOf(config: SourceConfig, branch: string): CodeSource | undefined {
  const { remote = '', merge = '', pushremote = '' } = config.branches.get(branch) ?? {}
  const own = ownRemotesOf(config)
  const sourceOf = (nameOrUrl: string) => {
    if (!nameOrUrl || nameOrUrl === '.') return undefined
    const { name, url } = config.remotes.find((each) => each.name === nameOrUrl) ?? { name: '', url: nameOrUrl }
    const isOwn = own.some((each) => each.name === name || repositoryOf(each.url) === repositoryOf(url))
    return isOwn || isLocal(url) ? undefined : repositoryOf(url)
  }
  const [, number] = pullRequestPattern.exec(merge) ?? []
  // Programs that check out a pull request note there where its author takes changes.
  return sourceOf(remote) ?? (number === undefined ? undefined : (sourceOf(pushremote) ?? pullRequestSource(number)))
}

/** Whose code an entry of the reflog brought, when it names somebody else; git writes the command there that ran. */
export function reflogSourceOf(config: SourceConfig, message: string): CodeSource | undefined {
  const brought = /^(?:fetch|pull)\b(.*)|\bFETCH_HEAD\b/s.exec(message)
  if (!brought) return undefined
  const words = (brought[1] ?? '').split(/\s+/)
  const [, number] = pullRequestPattern.exec(message) ?? []
  if (number !== undefined) return pullRequestSource(number)
  const own = ownRemotesOf(config)
  for (const word of words) {
    const remote = config.remotes.find(({ name }) => name === word.replace(/:$/, ''))
    const url = remote?.url ?? (/^(?:\w+:\/\/|[\w.-]+@[\w.-]+:)/.test(word) ? word.replace(/:$/, '') : undefined)
    if (url === undefined || isLocal(url)) continue
    const isOwn = own.some((each) => repositoryOf(each.url) === repositoryOf(url))
    if (!isOwn) return repositoryOf(url)
  }
  return brought[1] === undefined ? 'FETCH_HEAD' : undefined
}
