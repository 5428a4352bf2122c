import { QueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { requestNoticeKey } from '#common/attention/notice-rule.ts'
import type { LimitOutcome, SessionRecord } from '#common/session/record.ts'
import type { ListedTerminal } from '#common/terminal/calls.ts'
import type { ProgramStatus } from '#common/terminal/program-status.ts'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import type { HostNotification } from '#contract/desktop-channels/host-bridge.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { isSessionViewed, useSessionSeenEffect } from '#ui/session/view/actions/seen.ts'
import type { PageNotificationPreferences } from '#ui/shell/notifications/notification-preferences.ts'
import { connectNotifications } from '#ui/shell/notifications/show-notification.ts'
import { keepToasts } from '#ui/shell/testing/lasting-toasts.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { limitNoticeText } from './limit-notice.ts'
import { noticeTitle } from './notice-context.ts'
import { sessionAttentionChanges, turnRetryNoticeState } from './session-attention.ts'
import { createSessionNotices } from './session-notices.ts'
import { createTerminalAttentionTracker } from './terminal-attention.ts'

/**
 * A permission request with one option to allow and one to reject; members override or add fields.
 */
const request = (requestId: string, members: object = {}) => ({
  kind: 'permission',
  source: 'acp',
  requestId,
  toolCallId: 'c',
  title: 'Run npm test',
  detail: '',
  options: [
    { optionId: 'yes', name: 'Yes', kind: 'allow_once' },
    { optionId: 'no', name: 'No', kind: 'reject_once' },
  ],
  ...members,
})
/**
 * Holds just the fields these tests need, hence the cast. The ids 's' and 't' return in the
 * expected keys and targets.
 */
const sessionOf = (state: string, members: object = {}) =>
  ({ id: 's', taskId: 't', state, archived: false, adapterName: 'Agent', label: 'Chat', ...members }) as SessionRecord

/**
 * Object.entries finds no own properties on a Map, so this turns into an empty map below, just as
 * an empty object would.
 */
const none = new Map<string, string>()
// The columns are the roster, the requests already claimed, those already seen, and the kinds of
// change expected, in order. Claims and seen map a session id to a request id. A restored request
// is remembered without being raised, and a session that ended or was removed is forgotten.
test.each([
  ['a new request', [sessionOf('waiting', { pendingRequests: [request('r')] })], none, none, ['raise', 'remember']],
  ['one that was told', [sessionOf('waiting', { pendingRequests: [request('r')] })], { s: 'r' }, { s: 'r' }, []],
  ['one that was seen', [sessionOf('waiting', { pendingRequests: [request('r')] })], none, { s: 'r' }, []],
  [
    'an old one',
    [sessionOf('waiting', { pendingRequests: [request('r', { restored: true })] })],
    none,
    none,
    ['remember'],
  ],
  ['an answer', [sessionOf('running')], { s: 'r' }, { s: 'r' }, ['retract', 'remember']],
  ['another request', [sessionOf('waiting')], { s: 'r' }, { s: 'r' }, ['retract', 'raise', 'remember']],
  ['an end', [sessionOf('terminated')], { s: 'r' }, { s: 'r' }, ['retract', 'forget']],
  ['a removal', [], { s: 'r' }, { s: 'r' }, ['retract', 'forget']],
])('%s changes the notices of a session', (_name, roster, claims, seen, kinds) => {
  // The session was idle in the roster before, so in the first rows the waiting is new.
  const changes = sessionAttentionChanges({
    roster,
    claims: new Map(Object.entries(claims)),
    seen: new Map(Object.entries(seen)),
    previousRoster: [sessionOf('idle')],
  })
  expect(changes.map(({ kind }) => kind)).toEqual(kinds)
})

const retry = (stillFailing: boolean) => sessionOf('errored', { turnRetry: { stillFailing } })
// The columns are whether the notice was raised before, the session now, and the expected raised,
// raise and withdraw. An undefined start stands for a session met for the first time: its failure
// counts as raised but isn't told. A running turn or a last error leaves a raised notice standing,
// while an idle session or the end of the retries withdraws it.
test.each([
  [undefined, retry(true), [true, false, false]],
  [false, retry(true), [true, true, false]],
  [true, retry(false), [false, false, true]],
  [true, sessionOf('errored', { turnRetryEnded: {} }), [false, false, true]],
  [true, sessionOf('errored', { lastError: {} }), [true, false, false]],
  [true, sessionOf('running'), [true, false, false]],
  [true, sessionOf('idle'), [false, false, true]],
])('a turn that keeps failing is told once (%#)', (before, session, expected) => {
  const { raised, raise, withdraw } = turnRetryNoticeState(before, session)
  expect([raised, raise, withdraw]).toEqual(expected)
})

test('a limit says which one, and how the session goes on', () => {
  const names = { agent: 'Agent', from: 'Work', to: 'Home' }
  const text = (outcome: object, window?: '5h' | '7d') => limitNoticeText(outcome as LimitOutcome, names, window, t)
  expect(text({ kind: 'no-room' }, '5h')).toEqual({
    title: 'Work reached its five-hour limit',
    body: 'No account has anything left. The session waits for a reset.',
  })
  // setHours answers a timestamp in local time, so the clock time in the text is 11:59 in any time
  // zone.
  const releaseAt = new Date().setHours(23, 59)
  expect(text({ kind: 'ask', releaseAt })?.body).toMatch(/resets at 11:59/)
  // The release time is given but must not show, as the session no longer waits for it.
  expect(text({ kind: 'moved', releaseAt })?.body).toBe('The session goes on with Home.')
  expect(text({ kind: 'deciding' })).toBeUndefined()
})

test('a program is told of once it has waited or worked a while, and no longer than it waits', () => {
  // The tracker reads this variable as its clock, so the test sets the time by hand and never
  // waits.
  let now = 0
  const tracker = createTerminalAttentionTracker({
    now: () => now,
    attentionDelayMs: 3,
    minWorkMs: 10,
    quietMs: 10,
  })
  // Moves the clock, then observes a single terminal. The state is 'blocked' unless the status
  // says otherwise.
  const at = (time: number, status: Partial<ProgramStatus> | undefined, members: object = {}) => {
    now = time
    const headline = status && { id: '', state: 'blocked', ...status }
    const terminal = { id: 'x', label: 'zsh', programStatus: { headline }, ...members } as ListedTerminal
    return tracker.observe([terminal])
  }
  // A question that stands at the first observation is old: it is neither told nor scheduled.
  expect(at(0, { msg: 'Old?' })).toEqual([])
  expect(tracker.nextDueAt()).toBeUndefined()
  at(10, { state: 'working' })
  at(11, { msg: 'Go on?' })
  // The question came at 11 and the delay is 3, so it is due at 14.
  expect(tracker.nextDueAt()).toBe(14)
  // By 17 the delay is over, and the longer wording still counts as the same question.
  const [due] = at(17, { msg: 'Go on? (y/n)' })
  const claim = tracker.claimAttention(due!)
  // Seeing the same question again keeps the claim; a different one at 19 ends it and hands out
  // the terminal's id for withdrawal.
  at(18, { msg: 'Go on? (y/n)' })
  expect([tracker.stillWanted(due!, claim), tracker.takeRetractedAttentionIds()]).toEqual([true, []])
  at(19, { msg: 'Another?' })
  expect([tracker.stillWanted(due!, claim), tracker.takeRetractedAttentionIds()]).toEqual([false, ['x']])
  // Work from 20 to 25 lasts 5, less than the minimum of 10, so its end isn't told.
  at(20, { state: 'working' })
  expect(at(25, { state: 'done' })).toEqual([])
  // Work from 30 to 40 lasts exactly 10, which is enough. A failure counts as a completion too.
  at(30, { state: 'working' })
  expect(at(40, { state: 'error' })).toMatchObject([{ kind: 'completion' }])
  at(50, { state: 'working' })
  // After a reconnect the work seen before no longer counts, though 20 have passed.
  tracker.noteReconnect()
  expect(at(70, { state: 'done' })).toEqual([])
  // A terminal with an agent session is left out here, even after 19 of work.
  at(80, { state: 'working' }, { agentSessionId: 's' })
  expect(at(99, { state: 'done' }, { agentSessionId: 's' })).toEqual([])
})

test('a request reaches the desktop, is answered in the window, and its notice goes with the answer', async () => {
  keepToasts()
  const shown: HostNotification[] = []
  const withdrawn: string[] = []
  const answerRequest = vi.fn<() => Promise<'answered'>>(async () => 'answered')
  // Whether the desktop says that it showed the notification. Set to false further down, so that
  // the toast in the window takes over.
  let isShown = true
  const { queryClient, router } = await openTestWindow({
    native: {
      notifications: {
        // push answers the new length, which is above 0, so this records the notification and
        // answers isShown.
        show: async (notification) => ({ shown: shown.push(notification) > 0 && isShown }),
        withdraw: async (groupKey) => void withdrawn.push(groupKey),
        onActioned: () => () => {},
      },
    },
  })
  const client = fakeClient({ agent: { answerRequest } })
  connectNotifications(client)
  // Gives the task its name, which the titles below start with.
  queryClient.setQueryData(queryKeys.tasks(), [{ id: 't', name: 'Door' }])
  const on = { desktop: true, inApp: true }
  const preferences = { permissions: on, replies: on, sound: true, watchedTask: false } as PageNotificationPreferences
  const follow = createSessionNotices(() => ({ queryClient, router, client, preferences }))

  // What waits already when the window opens stands in its top bar.
  follow([sessionOf('waiting', { pendingRequests: [request('r0')] })])
  // Only r1 is expected: r0 stood in the first roster, which isn't told.
  follow([sessionOf('waiting', { pendingRequests: [request('r1')] })])
  expect(shown).toMatchObject([
    {
      title: 'Door: Needs your permission',
      body: 'Run npm test',
      eventKey: 'session:s:r1',
      target: { taskId: 't', sessionId: 's', requestId: 'r1' },
      actions: ['Allow', 'Deny'],
    },
  ])
  // The request is gone from the roster, so it was answered, and the desktop notice is withdrawn
  // by its group key.
  follow([sessionOf('running')])
  expect(withdrawn).toEqual(['session:s'])

  isShown = false
  vi.spyOn(document, 'hasFocus').mockReturnValue(true)
  follow([sessionOf('waiting', { pendingRequests: [request('r2')] })])
  // The first answer fails. The notice has to stay with its buttons, so that the second click can
  // send the answer again.
  answerRequest.mockRejectedValueOnce(new Error('Offline'))
  await page.getByRole('button', { name: 'Deny' }).click()
  await expect.element(page.getByText('Unable to answer the permission request')).toBeInTheDocument()
  await page.getByRole('button', { name: 'Deny' }).click()
  expect(answerRequest).toHaveBeenCalledWith('s', 'r2', { kind: 'permission', optionId: 'no' })
  await expect.element(page.getByText('Run npm test')).not.toBeInTheDocument()

  // What can't be read in the notice is allowed elsewhere.
  const long = { toolKind: 'execute', title: `echo ${'a'.repeat(200)}; rm -r src` }
  // An edit and a command too long for the notice offer only to deny. The running state in between
  // ends the request before, so that the next one counts as new.
  for (const [requestId, members] of Object.entries({ r3: { toolKind: 'edit', title: 'Edit cart.ts' }, r4: long })) {
    follow([sessionOf('running')])
    follow([sessionOf('waiting', { pendingRequests: [request(requestId, members)] })])
    expect(shown.at(-1)).toMatchObject({ eventKey: `session:s:${requestId}`, actions: ['Deny'] })
    // Twelve characters are enough to find the toast, even where the long title is cut.
    await expect.element(page.getByText(members.title.slice(0, 12))).toBeInTheDocument()
    await expect.element(page.getByRole('button', { name: 'Allow' })).not.toBeInTheDocument()
  }

  follow([sessionOf('running')])
  // A turn that ended unseen is told as done; once unseen is gone from the roster, both the toast
  // and the desktop notice go.
  follow([sessionOf('idle', { unseen: true })])
  await expect.element(page.getByText('Door: Done')).toBeInTheDocument()
  follow([sessionOf('idle')])
  await expect.element(page.getByText('Door: Done')).not.toBeInTheDocument()
  expect(withdrawn.at(-1)).toBe('turn:s')
  // Without a task the title falls back to the session's label.
  follow([sessionOf('running', { taskId: undefined })])
  follow([sessionOf('idle', { taskId: undefined, unseen: true })])
  await expect.element(page.getByText('Chat: Done')).toBeInTheDocument()
})

test('the notice of a request goes once the person has gone to its session', async () => {
  const { queryClient, router } = await openTestWindow({
    hosts: [{ windows: ['main'], gates: 'outside', Component: SessionBehindButton }],
  })
  const client = fakeClient({})
  const preferences = { permissions: { desktop: false, inApp: true } } as PageNotificationPreferences
  const follow = createSessionNotices(() => ({ queryClient, router, client, preferences }))
  connectNotifications(client)
  // The first roster only sets the starting point; the request in the second is what raises the
  // toast.
  follow([sessionOf('running')])
  follow([sessionOf('waiting', { pendingRequests: [request('r')] })])
  await expect.element(page.getByText('Run npm test')).toBeInTheDocument()
  await page.getByRole('button', { name: 'Open the session' }).click()
  // The click mounts ViewedSession, which marks the session as viewed. No new roster follows, so
  // the viewing alone has to remove the toast.
  await vi.waitFor(() => expect(isSessionViewed('s')).toBe(true))
  expect(toast.get(requestNoticeKey('s'))).toBeUndefined()
})

test('what happens in front of the person reaches the desktop too, where they want to hear of it', async () => {
  vi.spyOn(document, 'hasFocus').mockReturnValue(true)
  const shown: HostNotification[] = []
  const withdraw = vi.fn<(groupKey: string) => Promise<void>>(async () => {})
  const { queryClient, router } = await openTestWindow({
    native: { notifications: { show: async (notification) => ({ shown: shown.push(notification) > 0 }), withdraw } },
    hosts: [{ windows: ['main'], gates: 'outside', Component: ViewedSession }],
  })
  await vi.waitFor(() => expect(isSessionViewed('s')).toBe(true))
  const client = fakeClient({})
  connectNotifications(client)
  const replies = { desktop: true, inApp: false }
  // Runs a turn from start to end and then marks it as seen. It makes new notices on each call, so
  // no state carries over from one turn to the next.
  const finishTurn = (id: string, watchedTask: boolean) => {
    const preferences = { replies, sound: true, watchedTask } as PageNotificationPreferences
    const follow = createSessionNotices(() => ({ queryClient, router, client, preferences }))
    follow([sessionOf('running', { id })])
    follow([sessionOf('idle', { id, unseen: true })])
    follow([sessionOf('idle', { id })])
  }
  finishTurn('s', true)
  finishTurn('elsewhere', true)
  // Though both turns were seen in the end, their desktop notices stay.
  expect(withdraw).not.toHaveBeenCalled()
  // With watchedTask off, the viewed session adds nothing to the list. Of the two shown before,
  // only the one in front of the person was forced.
  finishTurn('s', false)
  expect(shown.map(({ target, force }) => [target?.sessionId, force])).toEqual([
    ['s', true],
    ['elsewhere', false],
  ])
})

/**
 * Renders nothing; it is mounted for the effect that marks session 's' as viewed.
 */
function ViewedSession() {
  useSessionSeenEffect(sessionOf('running'), true)
  return null
}

function SessionBehindButton() {
  const [isOpen, setOpen] = useState(false)
  return isOpen ? <ViewedSession /> : <button onClick={() => setOpen(true)}>Open the session</button>
}

test('a notice names the session while the page doesn’t know its task yet', () => {
  // The query client is empty, so no name can be found for the task 'new' and the label steps in.
  const place = { taskId: 'new', label: 'Mend the cart' }
  expect(noticeTitle(new QueryClient(), place, 'Needs you').title).toBe('Mend the cart: Needs you')
})
