import { normalizeDomain } from '#backend/git/records/git-url.ts'
import { isLegacyAzureHost, parseAzureDevOpsPath } from './azure-devops-path.ts'

/** `integration` is the id of what talks to the host's API, `issues` the path of an issue below the repository. */
const hostKinds = {
  'azure-devops': { name: 'Azure DevOps', integration: 'azureDevOps', issues: undefined },
  bitbucket: { name: 'Bitbucket', integration: 'bitbucket', issues: 'issues' },
  'bitbucket-server': { name: 'Bitbucket Server', integration: 'bitbucket-server', issues: undefined },
  gerrit: { name: 'Gerrit', integration: undefined, issues: undefined },
  gitea: { name: 'Gitea', integration: undefined, issues: 'issues' },
  github: { name: 'GitHub', integration: 'github', issues: 'issues' },
  gitlab: { name: 'GitLab', integration: 'gitlab', issues: '-/issues' },
  'google-source': { name: 'Google Source', integration: undefined, issues: undefined },
} as const
export type RemoteProviderId = keyof typeof hostKinds

export interface RemoteProviderInit {
  domain: string
  path: string
  /** The protocol of the host's web pages; `https` by default. */
  protocol?: string
  name?: string
  /** The person described the host. */
  custom?: boolean
}

/** The repository on a git host that a remote points to. */
export class RemoteProvider {
  readonly id: RemoteProviderId
  readonly name: string
  readonly domain: string
  readonly path: string
  readonly protocol: string
  readonly custom: boolean

  constructor(id: RemoteProviderId, { domain, path, protocol = 'https', name, custom = false }: RemoteProviderInit) {
    this.id = id
    this.domain = domain
    this.path = path
    this.protocol = protocol
    this.custom = custom
    this.name = name ?? this.formatName(hostKinds[id].name)
  }

  get qmProviderId(): string | undefined {
    return hostKinds[this.id].integration
  }

  get baseUrl(): string {
    return `${this.protocol}://${this.domain}/${this.path}`
  }

  /** With `<num>` for the issue's number. */
  get issueLinkPattern(): string {
    const { issues } = hostKinds[this.id]
    if (!issues) throw new Error('unsupported')
    return `${this.baseUrl}/${issues}/<num>`
  }

  /** How a commit message names an issue. */
  get autolinks(): { prefix: string; url: string }[] {
    return hostKinds[this.id].issues ? [{ prefix: '#', url: this.issueLinkPattern }] : []
  }

  /** Everything before the repository's name, since groups can be nested. */
  get owner(): string | undefined {
    return this.path.split('/').slice(0, -1).join('/') || undefined
  }

  get repoName(): string | undefined {
    return this.path.split('/').at(-1) || undefined
  }

  /** What an integration needs to find the repository. */
  get repoDesc(): { key: string; owner: string; name: string; project?: string } | undefined {
    const { owner, repoName: name } = this
    return owner && name ? { key: `${owner}/${name}`, owner, name } : undefined
  }

  formatName(name: string): string {
    return this.custom ? `${name} (${this.domain})` : name
  }
}

class GoogleSourceRemoteProvider extends RemoteProvider {
  get reviewDomain(): string {
    return this.domain.replace(/^[^.]*/, '$&-review')
  }

  get baseReviewUrl(): string {
    return `${this.protocol}://${this.reviewDomain}`
  }
}

class AzureDevOpsRemoteProvider extends RemoteProvider {
  override get owner(): string | undefined {
    return this.repoDesc?.owner
  }

  override get repoName(): string | undefined {
    return this.repoDesc?.name
  }

  override get repoDesc(): RemoteProvider['repoDesc'] {
    const place = parseAzureDevOpsPath(this.path, isLegacyAzureHost(this.domain), this.domain === 'dev.azure.com')
    if (!place) return undefined
    const { collection: owner = this.domain.split('.')[0]!, project, repository: name, repositoryPath } = place
    return { key: `${owner}/${repositoryPath}`, owner, name, project }
  }
}

/** Nothing for `custom`, and for a type that is not known. */
export function createRemoteProvider(type: string, given: RemoteProviderInit): RemoteProvider | undefined {
  if (!Object.hasOwn(hostKinds, type)) return undefined
  const id = type as RemoteProviderId
  const init = { ...given, domain: normalizeDomain(given.domain) }
  if (id === 'google-source') return new GoogleSourceRemoteProvider(id, init)
  if (id === 'bitbucket-server') return new RemoteProvider(id, { ...init, path: init.path.replace(/^scm\//, '') })
  if (id !== 'azure-devops') return new RemoteProvider(id, init)
  // Over SSH the service has a host of its own, and another form of path.
  const [, organization, project, name] = /^v3\/([^/]+)\/([^/]+)\/([^/]+)$/.exec(init.path) ?? []
  const web = name && { domain: 'dev.azure.com', path: `${organization}/${project}/_git/${name}` }
  return new AzureDevOpsRemoteProvider(id, { ...init, ...web })
}
