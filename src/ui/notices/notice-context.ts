import type { QueryClient } from '@tanstack/react-query'
import type { AnyRouter } from '@tanstack/react-router'
import type { SessionRecord } from '#common/session/record.ts'
import { cleanNoticeText } from '#common/text/notice-text.ts'
import type { NotificationKind } from '#contract/settings/notifications.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { placeContext, type PlaceTarget } from '#ui/foundation/helpers/place-context.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { isSessionViewed } from '#ui/session/view/actions/seen.ts'
import type { PageNotificationPreferences } from '#ui/shell/notifications/notification-preferences.ts'

/** What everything that notifies the person shares. */
export interface NoticeContext {
  router: AnyRouter
  client: BackendClient
  queryClient: QueryClient
  preferences: PageNotificationPreferences
}

/** Nobody waits in front of a request for longer, and the top bar goes on telling of it. */
export const attentionToastMs = 30_000

/** What the name of a task is to a notice. */
const maxTaskLength = 60

export function noticeTitle(queryClient: QueryClient, place: PlaceTarget, status: string) {
  const { context } = placeContext(queryClient, place)
  const task = cleanNoticeText(context.task ?? '', maxTaskLength)
  return { title: task ? translate('notification.titleWithTask', { task, status }) : status, context }
}

export const isToldOf = ({ preferences }: NoticeContext, kind: NotificationKind): boolean =>
  preferences[kind].desktop || preferences[kind].inApp

/** The person sees for themselves what happens there. */
export const isWatched = ({ preferences }: NoticeContext, { id }: SessionRecord): boolean =>
  !preferences.watchedTask && isSessionViewed(id)
