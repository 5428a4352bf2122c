/*
 * Watches the list of sessions for usage limits and raises one notification per limit and outcome.
 * Each call of the returned function compares the limits in the list with those met before; a new
 * one is looked up in the account and usage queries, worded by limitNoticeText and shown. Failed
 * lookups only make the wording less exact.
 */
import type { SessionRecord } from '#common/session/record.ts'
import { isPlanWindow, type PlanWindowKind } from '#common/agents/usage.ts'
import { cleanNoticeText } from '#common/text/notice-text.ts'
import { agentUsageQuery } from '#ui/work/usage/use-agent-usage.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { showSession } from '#ui/foundation/routes/show-task.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { agentAccountsQuery } from '#ui/work/agents/adapter-queries.ts'
import { showNotification } from '#ui/shell/notifications/show-notification.ts'
import { limitNoticeText } from './limit-notice.ts'
import { isToldOf, type NoticeContext } from './notice-context.ts'

/** Notifies the person when an account has reached a usage limit: once, however many sessions it stops. */
export function createLimitNotices(readContext: () => NoticeContext) {
  // Undefined until the first call, which only remembers: limits that stand when following begins
  // are not told.
  let known: Set<string> | undefined

  return function follow(sessions: readonly SessionRecord[]) {
    // Sessions stopped by the same limit share a key, so one of them, the last in the list, stands
    // for all.
    const limited = new Map(
      sessions.filter(({ limitOutcome }) => limitOutcome).map((session) => [keyOf(session), session]),
    )
    for (const [key, session] of limited) {
      if (known && !known.has(key)) logFailure('telling of a usage limit', raise(readContext(), session, key))
    }
    // Keys are added and never dropped, so a limit that leaves the list and returns isn't told
    // twice. This must come after the loop, or nothing would count as new.
    known = new Set([...limited.keys(), ...(known ?? [])])
  }
}

/**
 * The kind is part of the key, so the step from 'deciding' to 'moved' counts as new and gets its
 * notice.
 */
const keyOf = ({ adapterId, limitOutcome }: SessionRecord) =>
  JSON.stringify(['limit', adapterId, limitOutcome?.fromAccountId, limitOutcome?.limitAt, limitOutcome?.kind])

async function raise(context: NoticeContext, session: SessionRecord, key: string): Promise<void> {
  const { adapterId, adapterName: agent, limitOutcome } = session
  if (!limitOutcome || limitOutcome.kind === 'deciding' || !isToldOf(context, 'limits')) return
  const { client, queryClient, router, preferences } = context
  const { fromAccountId, toAccountId = null } = limitOutcome
  const accounts = await queryClient.ensureQueryData(agentAccountsQuery(client)).catch(() => [])
  // A null id means the CLI's own account of this adapter. An account that isn't found or has no
  // label goes by the agent's name.
  const nameOf = (accountId: string | null) =>
    accounts.find(({ id, baseAdapterId, isCli }) =>
      accountId === null ? isCli && baseAdapterId === adapterId : id === accountId,
    )?.label || agent

  const names = { agent, from: nameOf(fromAccountId), to: nameOf(toAccountId) }
  const text = limitNoticeText(
    limitOutcome,
    names,
    await readUsedUpWindow(context, adapterId, fromAccountId),
    translate,
  )
  if (!text) return
  const { id: sessionId, taskId } = session
  await showNotification({
    title: cleanNoticeText(text.title),
    body: text.body,
    groupKey: `limit:${adapterId}:${fromAccountId}`,
    eventKey: key,
    channels: preferences.limits,
    silent: !preferences.sound,
    onClick: () => logFailure('showing a session', showSession(router, { sessionId, taskId })),
    target: { sessionId, ...(taskId && { taskId }) },
    toast: { variant: 'warning' },
  })
}

/** The window of the account's plan in which nothing is left, as far as that is known. */
async function readUsedUpWindow(
  { client, queryClient }: NoticeContext,
  adapterId: string,
  accountId: string | null,
): Promise<PlanWindowKind | undefined> {
  // The first plan window at 100% or more wins; with none, or after a failed query, the title
  // stays general.
  const usage = await queryClient.ensureQueryData(agentUsageQuery(client, adapterId, accountId)).catch(() => undefined)
  return usage?.snapshot?.windows.filter(isPlanWindow).find(({ usedPct }) => usedPct >= 100)?.kind
}
