/*
 * Turns the task, session and terminal queries into one summary of what waits, and passes it on in
 * two steps. The first effect writes the summary to the shared `waiting` value; the second sends
 * that value to the host bridge. For a remote binding, the sessions are also grouped and reported.
 * It draws nothing.
 */
import { useQuery } from '@tanstack/react-query'
import { useEffect, useMemo } from 'react'
import { buildAttentionModel } from '#common/attention/attention-model.ts'
import { collectAttentionTargets } from '#common/attention/attention-targets.ts'
import { groupSessionBuckets } from '#common/attention/session-buckets.ts'
import { buildTraySummary, traySummariesEqual } from '#common/attention/tray-summary.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { attentionQueries } from './attention-queries.ts'
import { waiting } from './waiting.ts'

/** Works out what waits whenever something changes, and tells the window's top bar and the desktop. */
export function FollowWaiting() {
  const t = useTranslation()
  const queries = attentionQueries(useBackendClient())
  const { data: tasks } = useQuery(queries.tasks)
  const { data: sessions } = useQuery(queries.sessions)
  const { data: terminals } = useQuery(queries.terminals)

  useEffect(() => {
    // Until tasks and sessions have both loaded, `waiting` keeps its old value. Terminals may be
    // missing and then count as none.
    if (!tasks || !sessions) return
    const model = buildAttentionModel({ tasks, sessions, terminals: terminals ?? [] })
    const summary = buildTraySummary({ ...model, targets: collectAttentionTargets(model, 'needs-you') }, t)
    // An equal summary is dropped, so the stored object stays the same and the effect below does
    // not report it again.
    const known = waiting.read()
    if (!known || !traySummariesEqual(known, summary)) waiting.set(summary)
  }, [tasks, sessions, terminals, t])

  const report = usePageValue(waiting)
  useEffect(() => {
    if (report) getHostBridge()?.window?.reportNeedsYou?.(report)
  }, [report])

  const isRemote = getHostBridge()?.bindingKind === 'remote'
  // Memoised so that the effect below sends the groups again only when the sessions or the binding
  // change.
  const buckets = useMemo(
    () => (isRemote && sessions ? groupSessionBuckets(sessions) : undefined),
    [isRemote, sessions],
  )
  useEffect(() => {
    if (buckets) getHostBridge()?.window?.reportSessionBuckets?.(buckets)
  }, [buckets])
  return null
}
