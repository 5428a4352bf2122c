import { waitWithTimeout } from '#common/async/cancellation.ts'
import type { ItemAccount } from '#common/providers/models/item-parts.ts'
import type { AzureAccess } from './access.ts'

const organizationViewerTimeoutMs = 10_000

/**
 * Knows who the user is in each organization. This only adds marks to rows, so it never fails a read, nor delays many.
 */
export class OrganizationViewers {
  /** Lookups that have taken too long. While one runs, nobody waits for that organization again. */
  readonly #hung = new Map<string, Promise<unknown>>()
  #generation = 0

  /** The user in an organization; null when that can't be found out. */
  async getOrganizationViewer(access: AzureAccess, organization: string): Promise<ItemAccount | null> {
    const key = JSON.stringify([access.discoveryKey, organization.toLowerCase()])
    if (this.#hung.has(key)) return null
    const generation = this.#generation
    const lookup = access.getFilterUserId(organization).then(
      (id) => (id ? { id } : null),
      () => null,
    )
    const viewer = await waitWithTimeout(lookup, organizationViewerTimeoutMs)
    if (viewer === undefined && generation === this.#generation && !this.#hung.has(key)) {
      this.#hung.set(key, lookup)
      void lookup.then(() => this.#hung.get(key) === lookup && this.#hung.delete(key))
    }
    return viewer ?? null
  }

  clear(): void {
    this.#generation++
    this.#hung.clear()
  }
}
