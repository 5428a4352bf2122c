/*
 * Gathers what the limit bar needs to know about a session: the accounts it could continue with,
 * their known usage, the names to show and the current time. The options are built first, because
 * their accounts decide which usage is looked up; that usage then decides which option may be
 * picked automatically. `limitStep` turns all of it into the model. The mode comes from a stored
 * setting that the bar's card reads and changes through the same hook.
 */
import { useQueries } from '@tanstack/react-query'
import { isPlanWindow, type UsageResult } from '#common/agents/usage.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { limitFallbackModes } from '#contract/settings/choices.ts'
import { settings } from '#contract/settings/values.ts'
import { agentUsageQuery } from '#ui/work/usage/use-agent-usage.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useChoiceSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useSessionRecord } from '#ui/session/transcript/requests/session-record.ts'
import { useNextDeadlineNow } from '#ui/shell/hooks/use-next-deadline-now.ts'
import { accountPlainName, useAccountRows, useAgentAccounts } from '#ui/work/agents/use-account-data.ts'
import { limitContinueOptions, pickAutomaticLimitOption } from './continue-options.ts'
import type { LimitContinueOption } from './limit-bar-model.ts'
import { limitStep, type LimitContext, type LimitFacts } from './limit-steps.ts'

export function useLimitMode() {
  const { key, defaultValue } = settings['agents.limit-fallback']
  return useChoiceSetting(key, limitFallbackModes, defaultValue)
}

/** The model of a session's limit bar, with the options that it offers. */
export function useLimitModel(session: SessionRecord, facts: LimitFacts | null, canStartNew: boolean) {
  const t = useTranslation()
  const {
    adapterId,
    accountId,
    adapterName,
    id: sessionId,
    lastAccountMove: move,
    limitOutcome,
    limitWaiting,
  } = session
  const { accounts, agents, nameOf, orderOf, strategyOf } = useAgentAccounts()
  const rows = useAccountRows(session) ?? []
  const [mode] = useLimitMode()
  const starter = useSessionRecord(limitOutcome?.decidedBy ?? '')
  // Either release time may be missing; the filter leaves just numbers for the clock hook.
  const deadlines = [limitOutcome?.releaseAt, limitWaiting?.releaseAt].filter((at) => typeof at === 'number')
  const now = useNextDeadlineNow(deadlines)

  const options = limitContinueOptions({
    session,
    accounts,
    agents,
    orderOf,
    strategyOf,
    rows,
    // An account needs a login, or a sign-in that works without one, and must be neither signed
    // out nor refused.
    canChoose: ({ login, refused, signedInWithoutLogin, signedOut }) =>
      Boolean(login ?? signedInWithoutLogin) && !signedOut && !refused,
  }).filter(({ kind }) => kind === 'move' || canStartNew)
  // The account that the session has left is added to those of the options, since its usage is
  // shown too. Without a move its id is null.
  const usageOf = useKnownUsage([...options.map(pairOf), { adapterId, accountId: move?.fromAccountId ?? null }])
  const hasNoRoom = limitOutcome?.kind === 'no-room'
  // After a `no-room` outcome no move is picked automatically, though moves stay among the options
  // for the person. Usage that hasn't been read doesn't count as used up, so such an account
  // remains eligible.
  const best = pickAutomaticLimitOption(
    options,
    (option) => !(hasNoRoom && option.kind === 'move') && !isUsedUp(usageOf(pairOf(option)), now),
  )

  const toAccountId = limitOutcome?.toAccountId ?? move?.toAccountId ?? null
  // May find nothing when the account is no longer listed; the name then comes from `nameOf`.
  const from = move && accounts.find(({ id }) => id === move.fromAccountId)
  const context: LimitContext = {
    t,
    now,
    sessionId,
    accountName: nameOf(adapterId, accountId) ?? adapterName,
    moveNames: {
      from: from ? accountPlainName(from) : move && nameOf(adapterId, move.fromAccountId),
      to: nameOf(adapterId, toAccountId),
    },
    fromUsage: move ? (usageOf({ adapterId, accountId: move.fromAccountId })?.snapshot ?? null) : null,
    decidedBy: limitOutcome?.decidedBy
      ? {
          name: starter?.adapterName ?? t('session.limitBar.anotherSession'),
          session: starter?.label || undefined,
          sessionId: limitOutcome.decidedBy,
          openable: starter !== undefined,
        }
      : undefined,
    hintSaved: false,
    hintAutomatic: false,
    mode,
  }
  // Without facts the model is null, but context and options are still returned, so callers can
  // run their own hooks and hints unconditionally.
  return { context, options, model: facts && limitStep(context, facts, options, best) }
}

interface Pair {
  adapterId: string
  accountId: string | null
}

const pairOf = ({ account, accountId }: LimitContinueOption): Pair => ({ adapterId: account.baseAdapterId, accountId })

/** The accounts' usage, as far as it was read. It makes no request to the agents' makers. */
function useKnownUsage(pairs: readonly Pair[]): (pair: Pair) => UsageResult | null | undefined {
  const client = useBackendClient()
  // A move and a new session can concern the same account, so equal pairs are merged into one
  // query. The JSON text serves as a comparable key and keeps a null account id apart from the
  // text "null".
  const keys = [...new Set(pairs.map(({ adapterId, accountId }) => JSON.stringify([adapterId, accountId])))]
  const results = useQueries({
    queries: keys.map((key) => {
      const [adapterId, accountId] = JSON.parse(key) as [string, string | null]
      return agentUsageQuery(client, adapterId, accountId)
    }),
    // Answers keep the order of `keys`, which the lookup below relies on. An account that wasn't
    // asked for has index -1 and gives undefined, just like one without data.
    combine: (answers) => answers.map(({ data }) => data),
  })
  return ({ adapterId, accountId }) => results[keys.indexOf(JSON.stringify([adapterId, accountId]))]
}

/**
 * One full plan window is enough. At 100 percent with a reset still ahead, or with no known reset
 * time, the account is used up; once `now` reaches `resetAt`, it no longer is.
 */
const isUsedUp = (usage: UsageResult | null | undefined, now: number): boolean =>
  usage?.snapshot?.windows.some(
    (window) => isPlanWindow(window) && window.usedPct >= 100 && (window.resetAt ?? Infinity) > now,
  ) ?? false
