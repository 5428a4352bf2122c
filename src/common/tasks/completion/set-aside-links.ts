import { issueLinkKeys, pullRequestLinkKeys } from '#common/providers/addresses/link-keys.ts'
import type { EvidenceTask } from './evidence.ts'

/** Tells by an item's identity keys whether it is tied to the task only through links that were set aside. */
export function createSetAsideLinkMatcher({
  prLinks,
  issueLinks,
}: Pick<EvidenceTask, 'prLinks' | 'issueLinks'>): (keys: readonly string[]) => boolean {
  if ([...prLinks, ...issueLinks].every(({ bindingState }) => bindingState === 'live')) return () => false
  const [setAside, live] = [new Set<string>(), new Set<string>()]
  function add(bindingState: string, keys: string[]) {
    for (const key of keys) (bindingState === 'live' ? live : setAside).add(key)
  }
  for (const { providerId, url, identifier, bindingState } of prLinks) {
    add(bindingState, pullRequestLinkKeys(providerId, url, identifier ?? undefined))
  }
  for (const { providerId, url, bindingState } of issueLinks) add(bindingState, issueLinkKeys(providerId, url).keys)
  return (keys) => keys.some((key) => setAside.has(key)) && !keys.some((key) => live.has(key))
}
