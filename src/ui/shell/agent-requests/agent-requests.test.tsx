/*
 * Opens a test window with the two hosts that answer an agent's requests, one for changing a
 * setting and one for showing a page or running a command. The requests enter through an event
 * hub, and the tests look at the answers given back, the writes that reached the store, and the
 * address or toast the person sees. Each request is also sent under a foreign caller id, so the
 * exact lists of answers prove that a window stays silent on those.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { UiAction } from '#common/page-requests/page-requests.ts'
import { createEventHub } from '#ui/foundation/client/event-hub.ts'
import type { HostBridge } from '#ui/foundation/host-bridge.ts'
import { useNoteShownSession } from '#ui/foundation/shown-sessions.ts'
import { useAppCommand } from '../commands/app-command.ts'
import { keepToasts } from '../testing/lasting-toasts.ts'
import { openTestWindow } from '../testing/test-window.tsx'
import settingApply from './setting-apply.host.tsx'
import uiRequests from './ui-requests.host.tsx'

beforeEach(keepToasts)

/**
 * What differs from a plain window on the dashboard, whose answers are accepted and whose writes
 * succeed.
 */
interface GivenWindow {
  accepted?: boolean
  address?: string
  refusesWrites?: boolean
  native?: HostBridge
}

async function open({ accepted = true, address = '/dashboard', refusesWrites = false, native }: GivenWindow = {}) {
  const { events, emit } = createEventHub()
  const stored = new Map<string, string>()
  const writes: string[] = []
  const answers: unknown[] = []
  const ran = vi.fn<() => void>()
  // The spy has to be in place before the window opens, because the hosts subscribe while it does.
  // It still calls through to the real hub.
  const listening = vi.spyOn(events, 'onUiRequest')
  // Serves both kinds of request: it keeps what the window answered and says whether the answer
  // came in time. With accepted false the window has lost its claim.
  const answer = async (_id: string, given: unknown) => (answers.push(given), { accepted })
  // Gives the tests a command that is handled, a session that counts as being on screen, and a
  // field to type in.
  function Dashboard() {
    useAppCommand('toggle-settings-test', ran)
    useNoteShownSession('on-screen', true)
    return <input aria-label="Field" />
  }
  const opened = await openTestWindow({
    address,
    ...(native && { native }),
    hosts: [settingApply, uiRequests],
    pages: { dashboard: Dashboard, 'task-detail': () => 'Task', 'settings-appearance': () => 'Appearance' },
    sections: {
      './settings-appearance.sections.ts': {
        default: { sections: [{ id: 'appearance', titleKey: 'settings.page.appearance' }] },
      },
    },
    client: {
      events,
      getCallerId: async () => 'me',
      agent: { listAdapters: async () => [{ id: 'claude-code', name: 'Claude Code' }] as never },
      app: {
        getSettings: async () => [...stored].map(([key, value]) => ({ key, value })),
        async setSetting(key, value) {
          // Thrown before the write is noted, so a refused write leaves writes empty.
          if (refusesWrites) throw new Error('The disk is full.')
          writes.push(value)
          stored.set(key, value)
        },
        ackSettingApply: answer,
        claimUiRequest: answer,
      },
    },
  })
  // An event sent before the host has subscribed would reach nobody, and the test would wait in
  // vain.
  await expect.poll(() => listening.mock.calls.length).toBeGreaterThan(0)
  // The request meant for another caller goes first, so a wrong answer to it would stand in front
  // of the expected one.
  const send = (name: 'ui-request' | 'setting-apply-request', payload: object) => {
    emit(name, { ...payload, requestId: 'theirs', callerId: 'another' } as never)
    emit(name, { ...payload, requestId: 'r', callerId: 'me' } as never)
  }
  return {
    ...opened,
    writes,
    answers,
    ran,
    apply: (settingId: string, value: string) => send('setting-apply-request', { settingId, value }),
    ask: (action: UiAction) => send('ui-request', { action }),
  }
}

test('an applied setting is announced, and Undo brings the old value back', async () => {
  const { apply, answers, writes, screen } = await open()
  apply('agents.claude-code.enabled', 'false')
  await expect.element(screen.getByText(/^Claude Code: .* changed from on to off$/i)).toBeVisible()
  // Nothing is stored at first, so the previous value "true" is the default in force.
  expect(answers).toEqual([{ applied: true, previous: 'true' }])
  await screen.getByRole('button', { name: 'Undo' }).click()
  await expect.poll(() => writes).toEqual(['false', 'true'])
})

test.each([
  { id: 'terminal.font-size', key: 'terminal.fontSize', value: '16' },
  { id: 'appearance.mode', key: 'themeMode', value: '"light"', before: '"dark"' },
])('Undo brings back what this computer kept of $id for a window of another machine', async (given) => {
  // The request names the setting by its id, while the preferences keep it under its key. Without
  // a value before, the map starts empty and Undo has to remove the key again, not store a
  // default.
  const { id, key, value, before } = given
  const kept = new Map(before ? [[key, before]] : [])
  const preferences = {
    getAll: async () => [...kept].map(([each, text]) => ({ key: each, value: text })),
    set: async (each: string, text: string) => void kept.set(each, text),
    clear: async (each: string) => void kept.delete(each),
  }
  // With a remote binding and preferences of its own, the window keeps these settings here and not
  // in the back end.
  const { apply, screen } = await open({ native: { bindingKind: 'remote', preferences } })
  apply(id, value)
  await expect.poll(() => kept.get(key)).toBe(value)
  await screen.getByRole('button', { name: 'Undo' }).click()
  await expect.poll(() => kept.get(key)).toBe(before)
})

test.each([
  { name: 'a value in force by the matrix', value: 'false', outcome: { applied: true, previous: 'false' }, writes: [] },
  { name: 'a late answer', accepted: false, outcome: { applied: true }, writes: ['true', 'false'] },
  { name: 'a failed write', refusesWrites: true, outcome: { applied: false, reason: 'The disk is full.' }, writes: [] },
  { name: 'an unknown setting', id: 'no.such', outcome: { applied: false }, writes: [] },
])('$name changes nothing', async ({ id = 'notifications.replies.desktop', value = 'true', outcome, ...given }) => {
  // The case "a late answer" is the only one that writes: "true" is stored before the answer is
  // refused, and then "false" is put back.
  const { apply, answers, writes } = await open(given)
  apply(id, value)
  // A partial match, so the reason for an unknown setting may have any wording.
  await expect.poll(() => answers).toMatchObject([outcome])
  await expect.poll(() => writes).toEqual(given.writes)
})

const task: UiAction = { kind: 'show', target: { kind: 'task', taskId: 't' }, label: 'Mend it' }
/**
 * The task id is fixed, so the cases differ only in the session, which is either noted as shown by
 * the dashboard or merely named in the address.
 */
const session = (sessionId: string): UiAction => ({ kind: 'show', target: { kind: 'session', taskId: 't', sessionId } })
const setting = (settingId: string): UiAction => ({ kind: 'show', target: { kind: 'setting', settingId } })

test.each([
  { name: 'a task is shown', action: task, decision: 'act', href: '/task-detail/t' },
  {
    name: 'a shown task stays',
    address: '/task-detail/t',
    action: task,
    decision: 'unchanged',
    href: '/task-detail/t',
  },
  { name: 'a session on screen stays', action: session('on-screen'), decision: 'unchanged', href: '/dashboard' },
  {
    name: 'a session that only the address names is shown',
    address: '/dashboard?session=left',
    action: session('left'),
    decision: 'act',
    href: '/task-detail/t?session=left',
  },
  { name: 'a lost claim does nothing', accepted: false, action: task, decision: 'act', href: '/dashboard' },
  {
    name: 'a setting is found in any case',
    action: setting('Appearance.Mode'),
    decision: 'act',
    href: '/settings/appearance#setting-appearance.mode',
  },
  { name: 'a setting has no page', action: setting('general.language'), decision: 'unavailable', href: '/dashboard' },
])('$name', async ({ action, decision, href, ...given }) => {
  const { ask, answers, router } = await open(given)
  ask(action)
  // The decision is sent before its effect is known to count: after a lost claim it is still
  // "act", but the address does not move.
  await expect.poll(() => answers).toEqual([decision])
  await expect.poll(() => router.latestLocation.href).toBe(href)
})

test('a command runs, unless the person is typing or nobody handles it', async () => {
  const { ask, answers, ran, screen } = await open()
  // Once the field is visible, the dashboard is mounted and its command has a handler.
  await expect.element(screen.getByLabelText('Field')).toBeVisible()
  ask({ kind: 'do', shortcut: 'toggle-settings-test' })
  await expect.poll(() => ran.mock.calls.length).toBe(1)
  ask({ kind: 'do', shortcut: 'nothing' })
  // The answer to the unhandled command must be in before the typing starts, or it could be judged
  // as typed over.
  await expect.poll(() => answers.length).toBe(2)
  await screen.getByLabelText('Field').fill('half a th')
  ask({ kind: 'do', shortcut: 'toggle-settings-test' })
  await expect.element(screen.getByText(/because you are typing/)).toBeVisible()
  expect(answers).toEqual(['act', 'unavailable', 'refuse-typing'])
  // The count stays at one from the first request, so the refused command did not run.
  expect(ran).toHaveBeenCalledOnce()
})
