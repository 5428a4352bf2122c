/*
 * Puts the counts of a needs-you report into one translated line, or a text of its own when there
 * is nothing to say. The parts stand in a fixed order: Ask Orvane, attention, unread, working.
 */
import { needsYouReasons, type NeedsYouReport } from '#common/attention/needs-you.ts'
import type { Translator } from '#contract/messages/translator.ts'

/** One line on all tasks. Each part is shorter when one stands before it, which has named what is counted. */
export function taskStatusText(translate: Translator, report: NeedsYouReport): string {
  const { attention, working, askOrvane } = report
  const unread = report.count - attention
  const parts: string[] = []
  // The order of `needsYouReasons` decides, not that of the report: reasons `unread` and `failed`
  // give the failed text.
  const reason = needsYouReasons.find((each) => askOrvane?.reasons.includes(each))
  if (reason) parts.push(translate(`tray.askOrvane.${reason}`))
  if (attention > 0) parts.push(translate('tray.tasks.attention', { count: attention }))
  if (unread > 0)
    parts.push(translate(attention > 0 ? 'tray.tasks.unreadMore' : 'tray.tasks.unread', { count: unread }))
  // Ask Orvane's part names no tasks, so with a `count` of 0 the long wording is still needed
  // after it.
  if (working > 0)
    parts.push(translate(report.count > 0 ? 'tray.tasks.workingMore' : 'tray.tasks.working', { count: working }))
  return join(translate, parts)
}

const join = (translate: Translator, parts: readonly string[]) =>
  parts.length > 0 ? parts.join(translate('tray.status.separator')) : translate('tray.status.none')
