/*
 * Notifies the person when a program in a terminal needs them or has finished. A tracker decides
 * what is due; post withdraws what no longer holds, shows what is due and sets a timer for the
 * next due time. The timer runs wake, which takes the terminals from the query cache and posts
 * again, so a wait can run out without a new list of terminals. The tracker and the timer live as
 * long as the notices, and the owner has to call stop at the end.
 */
import type { ListedTerminal } from '#common/terminal/calls.ts'
import { programStatusLabelKey } from '#common/terminal/program-status.ts'
import { cleanNoticeText } from '#common/text/notice-text.ts'
import type { NotificationKind } from '#contract/settings/notifications.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { showTask } from '#ui/foundation/routes/show-task.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import {
  showNotification,
  withdrawNotification,
  type NotificationRequest,
} from '#ui/shell/notifications/show-notification.ts'
import { attentionToastMs, isToldOf, noticeTitle, type NoticeContext } from './notice-context.ts'
import { programSchedule, recordKeyOf, type ProgramItem } from './program-scheduler.ts'
import { createTerminalAttentionTracker } from './terminal-attention.ts'

/**
 * One group per terminal, so a withdrawal needs only the terminal's id.
 */
const groupKeyOf = (terminalId: string) => `terminal:${terminalId}`

/**
 * Picks the setting that decides on the notice. Sign-in and plain input have no setting of their
 * own and go with the questions.
 */
function categoryOf({ kind, record }: ProgramItem): NotificationKind {
  if (kind === 'completion') return record.state === 'error' ? 'errors' : 'replies'
  return record.kind === 'permission' ? 'permissions' : 'questions'
}

const attentionLines = {
  permission: 'notification.program.approveIn',
  question: 'notification.program.answerIn',
  auth: 'notification.program.signInFrom',
  input: 'notification.program.checkIn',
} as const

export function programNotificationLine({ kind, terminal: { label }, record }: ProgramItem): string {
  const terminal = { terminal: label }
  // A record without a kind is treated as input, which gives the most general wording.
  if (kind === 'attention') return translate(attentionLines[record.kind ?? 'input'], terminal)
  const hasFailed = record.state === 'error'
  return translate(hasFailed ? 'notification.program.failedIn' : 'notification.program.finishedIn', terminal)
}

export function programNotification(
  { queryClient, preferences }: Pick<NoticeContext, 'queryClient' | 'preferences'>,
  item: ProgramItem,
  onClick: (() => void) | undefined,
): NotificationRequest {
  const { kind, terminal, record } = item
  const { taskId, worktreeId, repoId, label } = terminal
  const place = { ...(taskId && { taskId }), worktreeId, repoId, label }
  const { title, context } = noticeTitle(queryClient, place, translate(programStatusLabelKey(record)))
  // The program's own message comes second, or its title if there is none. With neither, the
  // filter drops the empty line and its line break.
  const body = [programNotificationLine(item), cleanNoticeText(record.msg || record.title || '')]
    .filter(Boolean)
    .join('\n')
  const variant = kind === 'attention' ? 'warning' : record.state === 'error' ? 'error' : 'info'
  return {
    title,
    body,
    groupKey: groupKeyOf(terminal.id),
    eventKey: `${groupKeyOf(terminal.id)}:${record.state}:${recordKeyOf(record)}`,
    channels: preferences[categoryOf(item)],
    silent: !preferences.sound,
    ...(onClick && { onClick }),
    ...(taskId && { target: { taskId, terminalId: terminal.id } }),
    toast: { context, message: body, variant, ...(kind === 'attention' && { duration: attentionToastMs }) },
  }
}

/** Notifies the person of programs in terminals. Answers how to take in the terminals, and how to end it. */
export function createProgramNotices(readContext: () => NoticeContext) {
  const tracker = createTerminalAttentionTracker(programSchedule)
  let timer: ReturnType<typeof setTimeout> | undefined

  function post(items: readonly ProgramItem[]) {
    // Withdrawn first: a new notice for the same terminal has the same group key and would
    // otherwise be taken away at once.
    for (const terminalId of tracker.takeRetractedAttentionIds()) withdrawNotification(groupKeyOf(terminalId))
    const context = readContext()
    for (const item of items) {
      // What the settings silence is skipped before it is claimed or charged.
      if (!isToldOf(context, categoryOf(item))) continue
      const { taskId, id: terminalId } = item.terminal
      // Without a task there is nowhere to go, so the notice gets no click.
      const onClick = taskId
        ? () => logFailure('showing a terminal', showTask(context.router, { taskId, terminalId }))
        : undefined
      // The claim is taken before showing, so that stillWanted can later tell whether this very
      // question still stands.
      const claimId = tracker.claimAttention(item)
      tracker.charge(item)
      void showNotification({
        ...programNotification(context, item, onClick),
        ...(item.kind === 'attention' && { stillWanted: () => tracker.stillWanted(item, claimId) }),
      })
    }
    // At most one timer runs, and each pass replaces it. A due time already past gives a delay of
    // 0.
    clearTimeout(timer)
    const dueAt = tracker.nextDueAt()
    if (dueAt !== undefined) timer = setTimeout(wake, Math.max(0, dueAt - Date.now()))
  }

  function wake() {
    const terminals = readContext().queryClient.getQueryData<readonly ListedTerminal[]>(queryKeys.terminals())
    post(tracker.takeDue(terminals ?? []))
  }

  return {
    follow: (terminals: readonly ListedTerminal[]) => post(tracker.observe(terminals)),
    noteReconnect: () => tracker.noteReconnect(),
    // Ends the pending timer only. A later follow could set a new one, so stop has to come last.
    stop: () => clearTimeout(timer),
  }
}
