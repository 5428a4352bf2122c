/** One text for an issue or a pull request of any provider: a JSON list of provider, kind, version, domain and the provider's ids. */
import { parseJson } from '../json/read.ts'
import { isSelfHostedProvider, providerNames, type ProviderId } from '../providers/provider-ids.ts'

export type EntityUniqueId = string

type Field = 'resourceId' | 'accountOrOrgId' | 'organizationName' | 'projectId' | 'repoId' | 'entityId'
export type EntityUniqueIdParts = Partial<Record<'provider' | 'entityType' | 'version' | 'domain' | Field, string>>

export interface EntityUniqueIdCodec {
  validate(fields: EntityUniqueIdParts): void
  encode(fields: EntityUniqueIdParts): EntityUniqueId
  /** Takes the parsed list. */
  decode(positions: readonly unknown[]): EntityUniqueIdParts
}

/** Entity ids spell Azure DevOps Server with a capital O, and know no other spelling. */
export const toEntityProvider = (id: ProviderId): string => (id === 'azureDevopsServer' ? 'azureDevOpsServer' : id)
export const fromEntityProvider = (provider: string): string =>
  provider === 'azureDevOpsServer' ? 'azureDevopsServer' : provider

interface Layout {
  providers: [cloud: ProviderId, selfHosted?: ProviderId]
  /** What to call the id in the text of a failed decoding. */
  label: string
  issue: Field[]
  pr?: Field[]
  /** The text that a missing `entityId` of an issue is named by. */
  issueIdName?: string
}

const layouts: Layout[] = [
  {
    providers: ['azure', 'azureDevopsServer'],
    label: 'Azure DevOps',
    issue: ['organizationName', 'projectId', 'entityId'],
    pr: ['organizationName', 'projectId', 'repoId', 'entityId'],
    issueIdName: 'issueId',
  },
  {
    providers: ['bitbucket', 'bitbucketServer'],
    label: 'Bitbucket DevOps',
    issue: ['repoId', 'entityId'],
    pr: ['repoId', 'entityId'],
    issueIdName: 'issueId',
  },
  { providers: ['github', 'githubEnterprise'], label: 'Github', issue: ['entityId'], pr: ['entityId'] },
  { providers: ['gitlab', 'gitlabSelfHosted'], label: 'Gitlab', issue: ['entityId'], pr: ['entityId'] },
  { providers: ['jira', 'jiraServer'], label: 'Jira', issue: ['resourceId', 'projectId', 'entityId'] },
  { providers: ['linear'], label: 'Linear', issue: ['entityId'] },
  { providers: ['trello'], label: 'Trello', issue: ['accountOrOrgId', 'projectId', 'entityId'] },
  { providers: ['asana'], label: 'Asana', issue: ['accountOrOrgId', 'entityId'] },
]

export function entityUniqueIdCodecFor(provider: string, kind: string): EntityUniqueIdCodec {
  if (kind !== 'issue' && kind !== 'pr') throw new Error('unknown entityType')
  const layout = layouts.find(({ providers }) => providers.some((id) => id && toEntityProvider(id) === provider))
  if (!layout) throw new Error('unknown provider')
  const [cloud, selfHosted] = layout.providers
  const fields = layout[kind]
  if (!fields) throw new Error(`${providerNames[cloud]} has no pull requests`)

  const validate = (parts: EntityUniqueIdParts) => {
    const missing = fields.find((field) => field !== 'resourceId' && !parts[field])
    if (missing)
      throw new Error(`${(missing === 'entityId' && kind === 'issue' && layout.issueIdName) || missing} is required`)
  }
  return {
    validate,
    encode(parts) {
      validate(parts)
      const written = selfHosted ? (parts.provider ?? provider) : cloud
      const isServer = written !== 'azureDevopsServer' && isSelfHostedProvider(fromEntityProvider(written))
      const ids = fields.map((field) => (field === 'resourceId' && isServer ? '' : parts[field]))
      return JSON.stringify([written, kind, '1', isServer ? parts.domain : '', ...ids])
    },
    decode(positions) {
      if (positions.length < 4 + fields.length) {
        throw new Error(`Invalid ${layout.label} ${kind === 'pr' ? 'pull request' : 'issue'} uniqueId, check version`)
      }
      const named = ['provider', 'entityType', 'version', 'domain', ...fields].map(
        (name, at) => [name, positions[at]] as const,
      )
      return Object.fromEntries(named.filter(([name, value]) => value || (name !== 'domain' && name !== 'resourceId')))
    },
  }
}

/** Reads an id of the layout before versions: the list from the domain on, or the entity's bare id. */
export function readEntityUniqueId(provider: string, kind: string, text: string | undefined): EntityUniqueIdParts {
  if (!text) throw new Error('entityID is required')
  const positions = parseJson(text)
  try {
    if (Array.isArray(positions))
      return entityUniqueIdCodecFor(provider, kind).decode([provider, kind, '0', ...positions])
  } catch {
    // Then the text is no list of ids, but an id that looks like one.
  }
  return { provider, entityType: kind, version: '0', domain: '', entityId: text }
}

export function parseEntityUniqueId(text: EntityUniqueId): EntityUniqueIdParts {
  const positions = parseJson(text)
  if (!Array.isArray(positions)) throw new Error('uniqueId is not a list')
  return entityUniqueIdCodecFor(String(positions[0]), String(positions[1])).decode(positions)
}
