/*
 * Reads the fields that reveal changes to Linear issues, many issues per request. Identifiers are
 * sorted into groups of one workspace and team, because a request names one team key and a list of
 * numbers. The nodes that come back are matched to their targets by number.
 */
import { syncedWithKeys, type IssueEtagFields } from '#backend/providers/integrations/frame/etag-fields.ts'
import type { TokenWithInfo } from '#backend/providers/clients/core/token.ts'
import type { ProvidersApi } from '#backend/providers/clients/facade/providers-api.ts'
import { toLinearChangeFields } from '#backend/providers/clients/trackers/linear/issue-mapper.ts'
import type { LinearEtagNode } from '#backend/providers/clients/trackers/linear/queries.ts'
import { readEtagBatch, type EtagSlot } from '../etag-batches.ts'
import type { TrackerIssueTarget } from '../tracker-types.ts'

const numbersPerRead = 50
const identifierPattern = /^([A-Za-z0-9]+)-(\d+)$/

/** The team's key in a group's name, which is the part behind the last colon. A key contains no colon. */
const teamKeyOf = (group: string) => group.slice(group.lastIndexOf(':') + 1)

/**
 * `eng-42` becomes the group `<resourceId>:ENG` with the name `42`. `ENG-007` is refused, because
 * 7 written back isn't `007`; the round trip leaves one spelling per number, and unsafe integers
 * are refused as well.
 */
function toSlot({ resourceId, identifier }: TrackerIssueTarget): EtagSlot {
  const [, teamKey, digits = ''] = identifierPattern.exec(identifier) ?? []
  if (teamKey && Number.isSafeInteger(Number(digits)) && String(Number(digits)) === digits) {
    return { group: `${resourceId}:${teamKey.toUpperCase()}`, name: digits }
  }
  return { refusal: new Error(`Not a Linear issue identifier: ${identifier}`), isFailure: false }
}

export function readLinearEtagFields(api: ProvidersApi, token: TokenWithInfo, targets: readonly TrackerIssueTarget[]) {
  return readEtagBatch(targets.map(toSlot), {
    chunkSize: numbersPerRead,
    async chunk(group, numbers) {
      const nodes = await api.getLinearIssuesEtagFields(token, teamKeyOf(group), numbers.map(Number))
      return { find: (name) => toEtagFields(nodes.find(({ number }) => number === Number(name))) }
    },
    missing: (group, number) => `Linear did not return ${teamKeyOf(group)}-${number}`,
  })
}

function toEtagFields(node: LinearEtagNode | undefined): IssueEtagFields | undefined {
  if (!node) return undefined
  const { state, closedDate, updatedDate, syncedWith } = toLinearChangeFields(node)
  // A known state decides alone, so an issue with a closed date but a category other than `DONE`
  // is opened. The date counts only when there is no state.
  return {
    state: (state ? state.category === 'DONE' : closedDate) ? 'closed' : 'opened',
    updatedDate,
    syncedWithKeys: syncedWithKeys(syncedWith),
  }
}
