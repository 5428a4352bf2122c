import type { QueryClient } from '@tanstack/react-query'
import type { AnyRouter } from '@tanstack/react-router'
import type { SessionRecord } from '#common/session/record.ts'
import { cleanNoticeText } from '#common/text/notice-text.ts'
import type { NotificationKind } from '#contract/settings/notifications.ts'
import type { ToastContext } from '#ui/components/toasts/toast-options.ts'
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

const maxNameLength = 60

/** `label`: names what belongs to no task, or to one so new that this page doesn't know it yet. */
export function noticeTitle(
  queryClient: QueryClient,
  place: PlaceTarget & { label: string },
  status: string,
): { title: string; context: ToastContext } {
  const { task, repo, branch } = placeContext(queryClient, place).context
  const name = cleanNoticeText(task || place.label, maxNameLength)
  return {
    title: name ? translate('notification.titleWithTask', { task: name, status }) : status,
    context: { repo, branch },
  }
}

export const isToldOf = ({ preferences }: NoticeContext, kind: NotificationKind): boolean =>
  preferences[kind].desktop || preferences[kind].inApp

/** The person sees for themselves what happens there. */
export const isWatched = ({ preferences }: NoticeContext, { id }: SessionRecord): boolean =>
  !preferences.watchedTask && isSessionViewed(id)
