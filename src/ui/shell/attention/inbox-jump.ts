/*
 * Finds the next place that waits in a given scope and navigates there. A jump loads the queries,
 * builds the ordered targets, picks one relative to the place on screen and the previous jump,
 * reveals it, and then stores itself as `lastJump`. The hook wraps this in a callback for
 * components.
 */
import type { QueryClient } from '@tanstack/react-query'
import { useRouter, type AnyRouter } from '@tanstack/react-router'
import { useCallback } from 'react'
import { buildAttentionModel } from '#common/attention/attention-model.ts'
import {
  collectAttentionTargets,
  nextAttentionTarget,
  type AttentionScope,
  type LastInboxJump,
} from '#common/attention/attention-targets.ts'
import type { AttentionTarget } from '#common/attention/needs-you.ts'
import { recordOf, textOf } from '#common/json/read.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { contextOf } from '#ui/foundation/routes/page-context.ts'
import { showSession, showTask } from '#ui/foundation/routes/show-task.ts'
import { taskIdOfHash } from '#ui/foundation/routes/window-kind.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { attentionQueries } from './attention-queries.ts'

const nothingFound = {
  attention: 'inboxJump.noAttention',
  unread: 'inboxJump.noUnread',
  'needs-you': 'inboxJump.noNeedsYou',
} as const satisfies Record<AttentionScope, string>

/**
 * Shared by all callers in the window, so that a repeated press can go on from where the last one
 * led.
 */
let lastJump: LastInboxJump | undefined

/** The task on screen, or the session that belongs to none. */
const shownPlace = ({ latestLocation: { pathname, search } }: AnyRouter): string | undefined =>
  taskIdOfHash(pathname) ?? textOf(recordOf(search)?.session)

async function findInboxJump(
  scope: AttentionScope,
  client: BackendClient,
  queryClient: QueryClient,
  currentPlace: string | undefined,
): Promise<LastInboxJump | undefined> {
  const queries = attentionQueries(client)
  // Cached data is used where there is some, otherwise it is fetched. Failed terminals count as an
  // empty list, whereas failed tasks or sessions reject the whole jump and end in the error toast.
  const [tasks, sessions, terminals] = await Promise.all([
    queryClient.ensureQueryData(queries.tasks),
    queryClient.ensureQueryData(queries.sessions),
    queryClient.ensureQueryData(queries.terminals).catch(() => []),
  ])
  const order = collectAttentionTargets(buildAttentionModel({ tasks, sessions, terminals }), scope)
  const target = nextAttentionTarget(order, { scope, currentPlace, last: lastJump })
  return target && { target, order, scope, fromPlace: currentPlace }
}

/**
 * A session takes precedence over a terminal. A target without a session must carry a `taskId`,
 * because the assertion below relies on it.
 */
const reveal = (router: AnyRouter, { taskId, sessionId, terminalId }: AttentionTarget): Promise<void> => {
  if (sessionId) return showSession(router, { taskId, sessionId })
  return showTask(router, { taskId: taskId!, ...(terminalId && { terminalId }) })
}

/** Leads to the next place that waits; pressed again, to the one after it. */
export async function jumpToWaiting(router: AnyRouter, scope: AttentionScope): Promise<void> {
  const { client, queryClient } = contextOf(router)
  try {
    // The place on screen is read before anything is awaited, so it is the one shown at the moment
    // of the press.
    const jump = await findInboxJump(scope, client, queryClient, shownPlace(router))
    if (!jump) return void toast.info({ id: 'inbox-jump', title: translate(nothingFound[scope]) })
    await reveal(router, jump.target)
    // Stored only after the navigation succeeded: a jump that throws or finds nothing leaves the
    // previous one in force.
    lastJump = jump
  } catch (cause) {
    toast.error({ id: 'inbox-jump', title: translate('inboxJump.loadFailed'), cause })
  }
}

export function useInboxJump(): (scope: AttentionScope) => void {
  const router = useRouter()
  return useCallback((scope) => void jumpToWaiting(router, scope), [router])
}
