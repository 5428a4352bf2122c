import type { ResourceDescriptor } from '#common/providers/models/item-parts.ts'
import type { IssuesIntegration } from '../trackers/issues-integration.ts'
import { isComplete, type TrackerResource } from '../trackers/tracker-types.ts'
import type { ReadReport } from './read-report.ts'

/**
 * Whether a selector names a site, workspace or project by its id, key, name or address. Without a selector, all match.
 */
export function matchesSelector(
  { id, key, name, url }: ResourceDescriptor & { url: string },
  selector: string | undefined,
): boolean {
  if (!selector) return true
  const wanted = selector.trim().replace(/\/+$/, '').toLowerCase()
  return [id, key, name, url, url.replace(/^https?:\/\//, '')].some((text) => text.toLowerCase() === wanted)
}

export type SelectorVerdict =
  | { verdict: 'unknown' | 'stale' }
  | { verdict: 'missing'; missed: 'org' | 'project'; resource: TrackerResource }

export interface SelectorContext {
  integration: IssuesIntegration
  report: ReadReport
  org?: string
  project?: string
}

/** Checks a name that isn't in the cached list. The tracker is asked again, in case that it is new. */
export async function checkTrackerSelector(
  { integration, report, org, project }: SelectorContext,
  kind: 'org' | 'project',
): Promise<SelectorVerdict> {
  const matchesOrg = (resource: TrackerResource) => matchesSelector(resource, org)
  const { resources = [], projects } =
    report.take(await integration.getUncachedDiscoveryResult(matchesOrg, report.origin.connectionId)) ?? {}
  const [first] = resources
  if (!first) return { verdict: 'unknown' }
  const resource = resources.find(matchesOrg)
  if (!resource) return { verdict: 'missing', missed: 'org', resource: first }
  if (kind === 'org' || !project) return { verdict: 'stale' }
  report.addMetadata(projects?.metadata)
  if (!projects || !isComplete(projects.metadata)) return { verdict: 'unknown' }
  const exists = projects.values.some((candidate) => matchesSelector(candidate, project))
  return exists ? { verdict: 'stale' } : { verdict: 'missing', missed: 'project', resource }
}
