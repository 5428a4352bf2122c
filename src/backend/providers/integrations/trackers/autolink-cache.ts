import { Logger } from '#backend/foundation/logging/log-scope.ts'
import type { AutolinkReference } from '#common/providers/autolink-references.ts'
import { isDue } from './discovery-cache.ts'
import type { DiscoveryLifetime } from './discovery-ledger.ts'

/** Where the links of one credential come from. */
export interface AutolinkSource {
  key: string
  /**
   * Whether the links may still be used. False once the credential is replaced, or what was discovered with it is
   * dropped.
   */
  isCurrent: DiscoveryLifetime
  /** Reads sites and projects into the discovery caches, and answers the links that follow from them. */
  discover(): Promise<AutolinkReference[] | undefined>
  /** The links that follow from the present discovery caches. `complete` is set when these are complete and recent. */
  derive(): { autolinks: AutolinkReference[]; complete: boolean }
}

interface Entry {
  autolinks: AutolinkReference[]
  isCurrent: DiscoveryLifetime
  /** When the links were last made from complete data; 0 when they never were. */
  builtAt: number
}

/** Answers links at once and renews them in the background. A caller waits only when there are none yet. */
export class AutolinkCache {
  readonly #entries = new Map<string, Entry>()
  readonly #builds = new Map<string, { isCurrent: DiscoveryLifetime; links: Promise<AutolinkReference[]> }>()
  readonly #logName: string

  constructor(logName: string) {
    this.#logName = logName
  }

  async read(source: AutolinkSource, isExpired: boolean): Promise<AutolinkReference[]> {
    for (const [key, { isCurrent }] of this.#entries) if (!isCurrent()) this.#entries.delete(key)
    if (!source.isCurrent()) return []
    const entry = this.#entries.get(source.key)
    if (isExpired) return entry?.autolinks ?? []
    if (!entry || (entry.builtAt === 0 && entry.autolinks.length === 0)) return this.#build(source)
    if (isDue(entry.builtAt)) void this.#build(source)
    return entry.autolinks
  }

  /**
   * To be called when another read has changed the discovery caches. The links are updated, but count as old as before.
   */
  onDiscoveryStored(source: AutolinkSource): void {
    const entry = this.#entries.get(source.key)
    if (!entry || this.#builds.has(source.key) || !source.isCurrent()) return
    const { autolinks, complete } = source.derive()
    this.#entries.set(source.key, {
      autolinks,
      isCurrent: source.isCurrent,
      builtAt: entry.builtAt || (complete ? Date.now() : 0),
    })
  }

  #build(source: AutolinkSource): Promise<AutolinkReference[]> {
    const { key, isCurrent } = source
    const running = this.#builds.get(key)
    if (running?.isCurrent()) return running.links
    const links = this.#buildCore(source).finally(() => {
      if (this.#builds.get(key)?.links === links) this.#builds.delete(key)
    })
    this.#builds.set(key, { isCurrent, links })
    return links
  }

  async #buildCore(source: AutolinkSource): Promise<AutolinkReference[]> {
    const read = await source.discover().catch((error: unknown) => Logger.error(error, this.#logName))
    if (!source.isCurrent() && read) return read
    const { autolinks, complete } = source.derive()
    // Links that exist can wait for the next regular build; with none at all, the next reader tries again.
    const builtAt = complete || autolinks.length > 0 ? Date.now() : 0
    if (source.isCurrent()) this.#entries.set(source.key, { autolinks, isCurrent: source.isCurrent, builtAt })
    return autolinks
  }
}
