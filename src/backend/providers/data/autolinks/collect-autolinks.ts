/*
 * Searches texts for autolinks of several connections and returns the links of each text at the
 * text's own index. Each text is tried against every reference in turn, within limits for one text
 * and for the whole request. The scan gives way to the event loop now and then, so that long input
 * doesn't block the process.
 */
import { setImmediate as pause } from 'node:timers/promises'
import { parseWebUrl } from '#common/providers/addresses/hosts.ts'
import type { AutolinkReference } from '#common/providers/autolink-references.ts'
import type { Autolink, AutolinkAnswer, AutolinkRequest } from '#common/providers/item-texts.ts'
import { matchBranchAutolinks, matchMessageAutolinks } from './match-autolinks.ts'

/** The connection to Jira that a link belongs to. */
export interface AutolinkOwner extends Pick<Autolink, 'providerId' | 'connectionId'> {
  domain?: string
  instanceUrl?: string
}

export interface OwnedReferences {
  owner: AutolinkOwner
  references: readonly AutolinkReference[]
}

const maxTextLength = 64_000
const maxLinksPerText = 32
const maxLinksPerRequest = 5000
const charactersBetweenPauses = 1_000_000

/** Collects the links in texts. `check` is called after every pause, and ends the scan by throwing. */
export async function collectAutolinks(
  { kind, texts }: AutolinkRequest,
  owners: readonly OwnedReferences[],
  check: () => void,
): Promise<AutolinkAnswer> {
  const match = kind === 'branch' ? matchBranchAutolinks : matchMessageAutolinks
  // The order of owners and references decides which link wins in a branch, since the scan of a
  // branch stops at the first reference that gives one.
  const all = owners.flatMap(({ owner, references }) => references.map((reference) => ({ owner, reference })))
  let total = 0
  let scanned = 0

  /** Scans one text, and answers whether the scan was cut short. */
  async function scan(text: string, links: Map<string, Autolink>): Promise<boolean> {
    for (const { owner, reference } of all) {
      if (total >= maxLinksPerRequest) return true
      // One candidate more than fits is asked for, so that a cut is noticed. With 30 links found,
      // room is 2 and three candidates are fetched: if all are new, two are kept and the third
      // makes scan return true.
      const room = Math.min(maxLinksPerText - links.size, maxLinksPerRequest - total)
      const candidates = match(text, reference, room + 1)
      for (const { type, prefix, id, url: address } of candidates) {
        const url = type === 'pullrequest' ? undefined : parseWebUrl(address)
        const { providerId, connectionId } = owner
        // Two references of one connection that lead to the same address give one link. Another
        // connection may add the same address again.
        const key = JSON.stringify([providerId, connectionId, url?.href])
        if (!url || links.has(key)) continue
        // Comes after the check for duplicates, so that a repeated link at the limit doesn't count
        // as a cut.
        if (links.size >= maxLinksPerText || total >= maxLinksPerRequest) return true
        const instanceUrl = owner.instanceUrl ?? url.origin
        links.set(key, { providerId, connectionId, instanceUrl, label: `${prefix}${id}`, url: url.href })
        total++
      }
      // Counts the text once for each reference tried, because each one searches it anew.
      scanned += text.length
      if (candidates.length > 0 || scanned >= charactersBetweenPauses) {
        await pause()
        check()
        scanned = 0
      }
      if (kind === 'branch' && links.size > 0) break
    }
    return false
  }

  const unavailable = texts.map((text) => text.length > maxTextLength)
  const links: Autolink[][] = []
  const limited: boolean[] = []
  for (const [index, text] of texts.entries()) {
    const found = new Map<string, Autolink>()
    // Empty and overlong texts are not scanned but still get an entry, which keeps the indexes in
    // line with the input.
    limited.push(text !== '' && !unavailable[index] && (await scan(text, found)))
    links.push([...found.values()])
  }
  return { links, ...(unavailable.includes(true) && { unavailable }), ...(limited.includes(true) && { limited }) }
}
