/*
 * Turns the projects of a Jira connection into autolink references, paired with a reference to the
 * integration that owns them. The session is refreshed first if asked, then a discovery snapshot
 * is read and checked before anything is built from it. A partial list isn't passed on, since a
 * caller couldn't tell it from a full one.
 */
import { isCancellation } from '#common/async/cancellation.ts'
import type { AutolinkReference } from '#common/providers/autolink-references.ts'
import { toProviderReference, type ProviderReference } from '#common/providers/models/item-parts.ts'
import { toJiraAutolinks } from '../trackers/jira/jira-projects.ts'
import { isComplete } from '../trackers/tracker-types.ts'
import { isTracker, type ReadContext, type ReadTarget } from './read-context.ts'

/** Reads the references of every project of a Jira connection. Undefined unless all of them are known. */
export async function getJiraAutolinks(
  context: ReadContext,
  { providerId, connectionId, domain, forceSync }: ReadTarget,
): Promise<[owner: ProviderReference, references: AutolinkReference[]] | undefined> {
  if (providerId !== 'jira' && providerId !== 'jira-server') return undefined
  const integration = await context.getIntegrationForRead(providerId, connectionId, domain)
  if (!integration || !isTracker(integration)) return undefined
  try {
    // `throwOnFailure` makes a failed refresh end the read instead of going on with the earlier
    // session.
    await context.forceRefreshIfRequested(integration, forceSync, connectionId, { throwOnFailure: true })
  } catch (error) {
    if (isCancellation(error)) throw error
    return undefined
  } finally {
    // Runs even when the catch block returns or throws, so a forced read drops the connection's
    // discovery in either case.
    if (forceSync) integration.invalidateDiscoveryForConnection(connectionId)
  }

  const snapshot = (await integration.getUncachedDiscoveryResult(() => true, connectionId))?.value
  if (!snapshot?.projects || !isComplete(snapshot.projects.metadata)) return undefined
  const { projects, generation, sessionId, sessionCloud } = snapshot
  // A generation that has moved on means the session's discovery changed during the read, so the
  // snapshot is stale.
  if (generation !== integration.getSessionDiscoveryGeneration(sessionId, connectionId, sessionCloud)) return undefined
  // One project without a name or URL voids the whole answer. An empty project list passes.
  if (projects.values.some(({ resourceName, resourceUrl }) => !resourceName || !resourceUrl)) return undefined
  return [toProviderReference(integration), toJiraAutolinks(projects.values)]
}
