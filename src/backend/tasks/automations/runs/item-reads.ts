/*
 * Turns an event into a link to its issue or pull request, and reads snapshots of such links. One
 * reader shares two maps across its calls: how often each provider was retried, and why it failed.
 * A failed read updates one of them and then runs the same function again, which either asks once
 * more or answers with the recorded error.
 */
import { cloudTrackerOfHost } from '#common/providers/addresses/hosts.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { LinkSnapshot } from '#backend/storage/tables/links.ts'
import type { AutomationParts } from '../automation-parts.ts'
import type { ActionableEvent } from '../records.ts'

interface ItemLink {
  url: string
  kind: 'issue' | 'pr'
  providerId: ProviderId
}

const retriesPerProvider = 2

export function itemLinkOf({ provider, sourceKind: kind, sourceUrl: url = '' }: ActionableEvent): ItemLink | undefined {
  // An absent or unparsable URL gives no host, so the event has no link.
  const host = URL.parse(url)?.host
  if (!host || kind === 'schedule') return undefined
  if (provider === 'github') return { url, kind, providerId: 'github' }
  return { url, kind, providerId: cloudTrackerOfHost(host) === 'jira' ? 'jira' : 'jiraServer' }
}

/**
 * Follows the chain of causes, so a timeout wrapped in another error still counts.
 */
const isTimeout = (err: unknown): boolean =>
  err instanceof Error && (err.name.endsWith('TimeoutError') || isTimeout(err.cause))

/**
 * Reads items for one pass. A provider that has failed is not asked again, so that not every item has to wait for it.
 */
export function createItemReads({ linkSnapshots, logger }: Pick<AutomationParts, 'linkSnapshots' | 'logger'>) {
  const failures = new Map<ProviderId, string>()
  const retries = new Map<ProviderId, number>()

  return async function snapshotLink(link: ItemLink): Promise<{ snapshot?: LinkSnapshot; error?: string }> {
    const { providerId, kind, url } = link
    if (failures.has(providerId)) return { error: failures.get(providerId) }
    try {
      return { snapshot: await linkSnapshots.captureLinkSnapshot(providerId, kind, url) }
    } catch (err) {
      // The count belongs to the provider, not the item: two pull request timeouts are retried,
      // even on different items, and the third marks the provider as failed. An issue's first
      // failure does so at once.
      const used = retries.get(providerId) ?? 0
      if (kind === 'pr' && isTimeout(err) && used < retriesPerProvider) {
        retries.set(providerId, used + 1)
        logger.debug('reading an automation item again', { url })
      } else {
        failures.set(providerId, isTimeout(err) ? 'it timed out' : errorMessage(err))
        logger.warn('could not read an automation item; naming its task by reference', { url, err })
      }
      // This ends, because each failure uses up a retry or makes the next call return early.
      return snapshotLink(link)
    }
  }
}
