import { linkUrlKey } from '#common/providers/addresses/link-keys.ts'
import { normalizeUrl, type TaskLinkBinding } from '#backend/storage/tables/task-links.ts'

/** The task's links to an address, however it is written, and to issues that have moved to it. */
export function findLinkBindings(bindings: readonly TaskLinkBinding[], address: string): TaskLinkBinding[] {
  const url = normalizeUrl(address)
  return bindings.filter(({ link }) =>
    [link.url, link.movedTo?.url].some((held) => held && linkUrlKey(held, link.kind) === linkUrlKey(url, link.kind)),
  )
}
