import { waitWithTimeout } from '#common/async/cancellation.ts'
import { normalizeDomain } from '#common/providers/addresses/hosts.ts'
import { isSelfHostedProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import { debounce } from '#backend/foundation/events/debounce.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ProviderReads } from '#backend/providers/data/reads/provider-reads.ts'
import { readFailure } from '#backend/providers/data/records/read-failures.ts'
import type { BranchLookup, BranchReadResult, BranchReads } from './branch-reads.ts'
import type { ResolveRepository } from './repository-identities.ts'

/** How long a batch waits for a slow host after another one has answered. */
const patienceMs = 5000
/** How long to wait for a host that was late before. Answers that are cached come within this time. */
const heldAnswerMs = 200
const announceAfterMs = 500

export interface HostReads {
  provider: ProviderReads
  branchReads: BranchReads
  resolveRepositoryIdentity: ResolveRepository
  events: BackendEventEmitter
}

const hostOf = (providerId: ProviderId, address: string | undefined) =>
  isSelfHostedProvider(providerId) ? `${providerId} ${normalizeDomain(address)}` : providerId

/**
 * The same reads for one batch, which doesn't wait for a host that hangs after another one has answered. What was known
 * before is then answered, or the read fails. What such a host answers later is cached, and pages are told to ask
 * again.
 */
export function withHostPatience<Parts extends HostReads>(parts: Parts): Parts {
  const { provider, branchReads, resolveRepositoryIdentity, events } = parts
  const announce = debounce(() => void events.emit('provider-correlations-changed', {}), announceAfterMs)
  const late = new Set<string>()
  const first = Promise.withResolvers<string>()
  const second = Promise.withResolvers<undefined>()

  async function noteAnswer(host: string): Promise<void> {
    first.resolve(host)
    if ((await first.promise) !== host) second.resolve(undefined)
  }

  async function patiently<Answer>(
    host: string,
    reading: Promise<Answer>,
    { standIn, isKept = () => true }: { standIn: () => Answer | Promise<Answer>; isKept?: (answer: Answer) => boolean },
  ): Promise<Answer> {
    const answering = reading.then((answer) => {
      void noteAnswer(host)
      return { answer }
    })
    const anotherAnswered = first.promise.then((name) => (name === host ? second.promise : undefined))
    const inTime =
      (await waitWithTimeout(answering, late.has(host) ? heldAnswerMs : patienceMs)) ??
      (await Promise.race([answering, anotherAnswered]))
    if (inTime) return inTime.answer
    late.add(host)
    // A failure is nothing new to those who went without the answer.
    answering.then(
      ({ answer }) => isKept(answer) && announce(),
      () => {},
    )
    return standIn()
  }

  async function readBranches(
    lookups: readonly BranchLookup[],
    options: Parameters<BranchReads['read']>[1],
  ): Promise<Map<BranchLookup, BranchReadResult>> {
    const byHost = Map.groupBy(lookups, ({ providerId, host }) => hostOf(providerId, host))
    const reading = [...byHost].map(([host, own]) =>
      patiently(host, branchReads.read(own, options), {
        standIn: () => new Map(own.map((lookup) => [lookup, branchReads.lastAnswer(lookup)])),
        isKept: (results) => results.values().some(({ status }) => status === 'proven'),
      }),
    )
    return new Map((await Promise.all(reading)).flatMap((results) => [...results]))
  }

  const copyOf = async <Row>(providerId: ProviderId, copy: Promise<Row | undefined>): Promise<Row> => {
    const known = await copy
    if (known === undefined) throw readFailure(providerId, [])
    return known
  }

  return {
    ...parts,
    resolveRepositoryIdentity: (request) =>
      patiently(hostOf(request.providerId, request.host), resolveRepositoryIdentity(request), {
        standIn: () => ({ status: 'undetermined', identity: null }),
        isKept: ({ status }) => status !== 'undetermined',
      }),
    branchReads: { ...branchReads, read: readBranches },
    provider: {
      ...provider,
      getPullRequest: (lookup, options) =>
        patiently(hostOf(lookup.providerId, lookup.url), provider.getPullRequest(lookup, options), {
          standIn: () => copyOf(lookup.providerId, provider.getPullRequest(lookup, { cachedOnly: true })),
        }),
      getIssue: (lookup, options) =>
        patiently(hostOf(lookup.providerId, lookup.host), provider.getIssue(lookup, options), {
          standIn: () => copyOf(lookup.providerId, provider.getIssue(lookup, { cachedOnly: true })),
        }),
    },
  }
}
