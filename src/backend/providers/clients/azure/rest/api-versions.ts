/*
 * Decides which api-version to speak with a server for each REST resource. The table holds the
 * wanted versions, `parseResourceLocations` turns a server's discovery answer into ranges by
 * location id, and `negotiateApiVersion` fits a wanted version into such a range. Parsing is
 * strict, so that negotiation can rely on complete and ordered ranges.
 */
import { isCount } from '#common/json/checks.ts'
import { recordOf } from '#common/json/read.ts'

/** The published location id, area and api-version of each REST resource whose version is negotiated. */
export const azureResources = {
  pullRequests: { id: '9946fd70-0d40-406e-b686-b4744cbbcc37', area: 'git', version: '6.0' },
  pullRequestQuery: { id: 'b3a6eebe-9cf0-49ea-b6cb-1a4c5f5007b0', area: 'git', version: '4.1' },
  repositories: { id: '225f7195-f9c7-4d14-ab28-a83f7ff77e1f', area: 'git', version: '7.1' },
  workItems: { id: '72c7ddf8-2cdc-4f60-90cd-ab71c14a399b', area: 'wit', version: '6.0' },
  workItemTypes: { id: '7c8d7a76-4a09-43e8-b5df-bd792f4ac6aa', area: 'wit', version: '6.0' },
  workItemTypeStates: { id: '7c9d7a76-4a09-43e8-b5df-bd792f4ac6aa', area: 'wit', version: '6.0-preview.1' },
  fields: { id: 'b51fd764-e5c2-4b9b-aaf7-3395cf4bdd94', area: 'wit', version: '6.0' },
  wiql: { id: '1a9c53f7-f243-4447-b110-35ef023636e4', area: 'wit', version: '5.0' },
  backlogConfiguration: { id: '7799f497-3cb5-4f16-ad4f-5cd06012db64', area: 'work', version: '6.0-preview.1' },
  identities: { id: '28010c54-d0c0-4c89-a5b0-1c9e188b9fb7', area: 'IMS', version: '5.0' },
  identityBatch: { id: '299e50df-fe45-4d3a-8b5b-a5836fac74dc', area: 'IMS', version: '5.0-preview.1' },
} as const

export type AzureResourceName = keyof typeof azureResources

export interface AzureRestResource {
  apiVersion: string
  /** Whether the resource's route holds the project. */
  projectScoped: boolean
}

export interface ApiVersion {
  text: string
  /** The version without its preview suffix. */
  base: string
  major: number
  minor: number
  isPreview: boolean
  /**
   * Undefined for a released version and also for a bare `-preview`, so `isPreview` has to tell
   * the two apart.
   */
  revision: number | undefined
}

export interface ResourceLocation {
  projectScoped: boolean
  minVersion: ApiVersion
  maxVersion: ApiVersion
  releasedVersion: ApiVersion
  /** The newest preview revision. */
  resourceVersion: number
}

/**
 * For example, '5.1-preview.2' gives the base '5.1', major 5, minor 1 and revision 2. Text of
 * another form, such as '5', and values that aren't text give undefined instead of an error.
 */
export function parseApiVersion(text: unknown): ApiVersion | undefined {
  const parts = typeof text === 'string' ? /^((\d+)\.(\d+))(-preview(?:\.(\d+))?)?$/.exec(text) : null
  if (!parts) return undefined
  const [whole, base = '', major, minor, preview, revision] = parts
  return {
    text: whole,
    base,
    major: Number(major),
    minor: Number(minor),
    isPreview: preview !== undefined,
    revision: revision === undefined ? undefined : Number(revision),
  }
}

/**
 * The minor numbers decide only when the major ones are equal, and as numbers, so 10.0 is above
 * 9.9. Previews are ignored: neither of 5.1 and 5.1-preview.1 is above the other.
 */
const isAbove = (a: ApiVersion, b: ApiVersion) => (a.major - b.major || a.minor - b.minor) > 0

const guidPattern = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i

/** A server's answer to `OPTIONS` on an area, by location id in lower case. */
export function parseResourceLocations(answer: unknown): Map<string, ResourceLocation> {
  const entries = recordOf(answer)?.value
  if (!Array.isArray(entries)) throw new Error('Invalid Azure DevOps REST discovery response.')
  const locations = new Map<string, ResourceLocation>()
  for (const entry of entries) {
    // An entry that is no record becomes an empty one, so it fails the check below with the same
    // error as a malformed entry.
    const { id, routeTemplate, resourceVersion, ...versions } = recordOf(entry) ?? {}
    const minVersion = parseApiVersion(versions.minVersion)
    const maxVersion = parseApiVersion(versions.maxVersion)
    const releasedVersion = parseApiVersion(versions.releasedVersion)
    // One bad entry refuses the whole answer. The two comparisons ensure that neither the minimum
    // nor the released version exceeds the maximum, on which the negotiation depends.
    if (
      !(typeof id === 'string' && guidPattern.test(id)) ||
      !(typeof routeTemplate === 'string' && routeTemplate.includes('_apis/')) ||
      !(minVersion && maxVersion && releasedVersion) ||
      isAbove(minVersion, maxVersion) ||
      isAbove(releasedVersion, maxVersion) ||
      !isCount(resourceVersion)
    ) {
      throw new Error('Invalid Azure DevOps REST resource location.')
    }
    if (locations.has(id.toLowerCase())) throw new Error('Duplicate Azure DevOps REST resource location.')
    // Matches `{project}` as well as the optional `{project?}`, in any case.
    const projectScoped = /\{project\??\}/i.test(routeTemplate)
    locations.set(id.toLowerCase(), { projectScoped, minVersion, maxVersion, releasedVersion, resourceVersion })
  }
  return locations
}

/**
 * The nearest version to the requested one that a server has. One that it hasn't released yet is requested as a
 * preview.
 */
export function negotiateApiVersion(requested: ApiVersion, location: ResourceLocation): string {
  if (isAbove(location.minVersion, requested)) {
    throw new Error('Requested Azure DevOps REST version is below the resource minimum.')
  }
  const isOffered = !isAbove(requested, location.maxVersion)
  // A request above the maximum is lowered to the maximum, whereas one below the minimum was
  // refused above.
  const version = isOffered ? requested : location.maxVersion
  if (isAbove(version, location.releasedVersion)) {
    // Take 6.0 asked of a server with maximum 5.1, released 5.0 and resource version 2: 5.1 is
    // above 5.0, and without a requested revision the smaller of Infinity and 2 gives
    // '5.1-preview.2'.
    return `${version.base}-preview.${Math.min(requested.revision ?? Infinity, location.resourceVersion)}`
  }
  // A requested preview is kept only if its own version is offered. When 6.0-preview.1 is lowered
  // to a released 5.1, the preview suffix belongs to another version and is dropped, which gives
  // '5.1'.
  return isOffered && requested.isPreview ? requested.text : version.base
}
