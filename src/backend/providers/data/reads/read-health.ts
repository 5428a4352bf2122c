import { isUnattributedFailure, namedProvidersOf } from '#common/providers/coverage/read-coverage.ts'
import { failureKindOf } from '#common/providers/coverage/read-failures.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ListAnswer } from '#common/providers/read-answers.ts'
import type { ByProvider, ConnectionSignIn, FeedState, TodoReadHealth } from '#common/providers/read-health.ts'
import type { ProviderRow } from '#common/providers/rows.ts'

function feedStateOf(providerId: ProviderId, answer: ListAnswer, rows: readonly ProviderRow[]): FeedState {
  if (!isUnattributedFailure(answer) && !namedProvidersOf(answer).includes(providerId)) return {}
  const warnings = answer.warnings.filter((warning) => warning.providerId === providerId)
  // Warnings of no such kind tell what was left out, be it everything.
  const isUnexplained = warnings.length === 0 && answer.failedProviderIds?.includes(providerId)
  const hasKeptRows = rows.some((row) => row.carried && row.providerId === providerId)
  return {
    failure: failureKindOf(warnings) ?? (isUnexplained ? 'other' : 'incomplete'),
    ...(hasKeptRows && { keptRows: true }),
  }
}

/** Tracks whether the reads behind the to-do list succeed, and numbers its pages of issues for publishing. */
export function createTodoReadHealth({
  signIns,
  announce,
}: {
  signIns: () => ConnectionSignIn[]
  announce: (health: TodoReadHealth) => void
}) {
  const instanceId = crypto.randomUUID()
  const initial = () => ({
    issues: {} as ByProvider<FeedState>,
    /** The last outdated read of each provider. A read with this number or a lower one has been overtaken. */
    issueFloors: {} as ByProvider<number>,
    pullRequestsAnswered: false,
    pullRequests: {} as ByProvider<FeedState>,
  })
  let state = initial()
  let [generation, sequence] = [1, 0]
  let announced: string | undefined

  function get(): TodoReadHealth {
    const { issues, pullRequestsAnswered, pullRequests } = state
    const connectionSignIn = signIns()
    const signIn = Object.fromEntries(connectionSignIn.map((own) => [own.providerId, own.state]))
    return {
      instanceId,
      generation,
      issues: { ...issues },
      pullRequestsAnswered,
      pullRequests: { ...pullRequests },
      signIn,
      connectionSignIn,
    }
  }

  function publish(): void {
    const health = get()
    const text = JSON.stringify(health)
    if (text !== announced) announce(health)
    announced = text
  }

  return {
    get,
    publish,
    /** The stamp of a read, to be taken when it begins. */
    stamp: () => ({ instanceId, generation, seq: ++sequence }),
    recordIssues(
      seq: number,
      providerIds: readonly ProviderId[],
      answer: ListAnswer,
      rows: readonly ProviderRow[],
    ): void {
      for (const id of providerIds.filter((own) => seq > (state.issueFloors[own] ?? 0))) {
        state.issueFloors[id] = seq
        state.issues[id] = feedStateOf(id, answer, rows)
      }
      publish()
    },
    recordPullRequests(providerIds: readonly ProviderId[], answer: ListAnswer, carried: readonly ProviderRow[]): void {
      state.pullRequestsAnswered = true
      state.pullRequests = Object.fromEntries(providerIds.map((id) => [id, feedStateOf(id, answer, carried)]))
      publish()
    },
    /**
     * Makes the pages published so far outdated, because the connections of these providers have changed, or of all.
     */
    forget(providerIds?: readonly ProviderId[]): void {
      generation++
      if (!providerIds) state = initial()
      for (const id of providerIds ?? []) {
        delete state.issues[id]
        delete state.pullRequests[id]
        state.issueFloors[id] = sequence
      }
      publish()
    },
  }
}

export type ReadHealth = ReturnType<typeof createTodoReadHealth>
