import type { RemoteProvider } from '../providers/remotes/remote-provider.ts'
import { parseGitUrl, type GitUrl } from './git-url.ts'

export interface GitRemoteInit extends GitUrl {
  repoPath: string
  name: string
  /** `type` is `fetch` or `push`. An address may hold credentials. */
  urls: { url: string; type: string }[]
  provider?: RemoteProvider
  default?: boolean
}

export class _GitRemote {
  static is(value: unknown): value is _GitRemote {
    return value instanceof _GitRemote
  }

  readonly repoPath: string
  readonly name: string
  readonly scheme: string
  readonly urls: GitRemoteInit['urls']
  /** The git host that the remote lives on, where it is a known one. */
  readonly provider: RemoteProvider | undefined
  readonly default: boolean
  readonly #init: GitRemoteInit

  constructor(init: GitRemoteInit) {
    this.#init = init
    this.repoPath = init.repoPath
    this.name = init.name
    this.scheme = init.scheme
    this.urls = init.urls
    this.provider = init.provider
    this.default = init.default ?? false
  }

  get domain(): string {
    return (this.provider ?? this.#init).domain
  }

  get path(): string {
    return (this.provider ?? this.#init).path
  }

  get remoteKey(): string {
    return this.#init.domain ? `${this.#init.domain}/${this.#init.path}` : this.path
  }

  get id(): string {
    return `${this.name}/${this.remoteKey}`
  }

  /** Where pushes go. */
  get url(): string {
    return (this.urls.find(({ type }) => type === 'push') ?? this.urls[0])?.url ?? ''
  }

  /** Whether an address, or a domain and a path, names this remote's repository. Case does not count. */
  matches(urlOrDomain: string, path?: string): boolean {
    if (path === undefined && urlOrDomain === this.url) return true
    const key = (place: Omit<GitUrl, 'scheme'>) => `${place.domain}/${place.path}`.toLowerCase()
    const wanted = key(path === undefined ? parseGitUrl(urlOrDomain) : { domain: urlOrDomain, path })
    return wanted === key(this) || wanted === key(this.#init)
  }

  withRepoPath(repoPath: string): _GitRemote {
    return repoPath === this.repoPath ? this : new _GitRemote({ ...this.#init, repoPath })
  }
}
