/*
 * Turns an untyped value from a page into a notification request with bounded texts. Wrong types
 * are refused first, so the cuts that follow work on checked strings. Long texts and surplus
 * actions are shortened, not refused. The target is judged apart: a bad one is dropped and the
 * rest is still shown.
 */
import { recordOf } from '#common/json/read.ts'
import type { HostNotification, ShownTarget } from '#contract/desktop-channels/host-bridge.ts'
import { maxNotificationLengths } from '#backend/server/host/system-notification.ts'

const maxActions = 4
const maxActionLength = 60
const maxTargetIdLength = 256
const optionalTexts = ['body', 'subtitle', 'groupKey', 'eventKey'] as const
const targetIds = ['taskId', 'sessionId', 'requestId', 'approvalId', 'terminalId'] as const

/**
 * What a page wants to show. Undefined when any field has the wrong type; only a target that leads nowhere is left out.
 */
export function parseNotificationRequest(value: unknown): HostNotification | undefined {
  const given = recordOf(value)
  if (!given || typeof given.id !== 'string' || typeof given.title !== 'string') return undefined
  // The defaults stand in for undefined alone; a null reaches the checks below and is refused.
  const { force = false, silent = false, actions = [] } = given
  if (typeof force !== 'boolean' || typeof silent !== 'boolean' || !isTextList(actions)) return undefined
  if (optionalTexts.some((name) => !['string', 'undefined'].includes(typeof given[name]))) return undefined

  const cut = (name: keyof typeof maxNotificationLengths) =>
    cutText(given[name] as string, maxNotificationLengths[name])
  const target = parseTarget(given.target)
  return {
    id: cut('id'),
    title: cut('title'),
    ...Object.fromEntries(optionalTexts.flatMap((name) => (given[name] === undefined ? [] : [[name, cut(name)]]))),
    force,
    silent,
    actions: actions.slice(0, maxActions).map((label) => cutText(label, maxActionLength)),
    ...(target && { target }),
  }
}

const isTextList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((each) => typeof each === 'string')

/** Cuts a text. That may split an emoji, and the desktop's bus refuses half of one. */
const cutText = (text: string, maxLength: number) => text.slice(0, maxLength).toWellFormed()

function parseTarget(value: unknown): ShownTarget | undefined {
  const given = recordOf(value) ?? {}
  const ids = targetIds.flatMap((name) => (given[name] === undefined ? [] : [[name, given[name]] as const]))
  // One bad id spoils the whole target: `{ taskId: 't1', sessionId: 5 }` gives none, not a target
  // with the task alone. An id over 256 characters is dropped and not cut, since a cut id would
  // name something else.
  const isValid = ids.every(([, id]) => typeof id === 'string' && id !== '' && id.length <= maxTargetIdLength)
  // The length is checked too because `every` is true for an empty list.
  return isValid && ids.length > 0 ? Object.fromEntries(ids) : undefined
}
