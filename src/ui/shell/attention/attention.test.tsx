/*
 * Checks the path from waiting sessions to the top bar, the desktop report and the F8 jump. The
 * first tests call the pure functions for status, other machines and takeover with plain values.
 * The later ones open a test window with just the hosts they need, and either let `followWaiting`
 * fill the shared `waiting` value or set it by hand. As that value outlives a single test, the
 * tests that depend on it set it before they open their window.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { NeedsYouReport } from '#common/attention/needs-you.ts'
import { listOtherWaitingWindows, type WindowEntry } from '#common/attention/other-windows.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import { Dialog, DialogContent, DialogTitle } from '#ui/components/primitives/dialog/dialog.tsx'
import type { HotkeyManager } from '#ui/components/primitives/hotkeys/hotkey-manager.ts'
import { useHotkeyManager } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { openLauncher, readLauncherState } from '#ui/foundation/launcher/launcher-state.ts'
import goToCommands from '../commands/go-to-commands.host.tsx'
import { openTestWindow } from '../testing/test-window.tsx'
import { CommandCenter } from './command-center.tsx'
import { commandCenterStatus, commandCenterTipRows } from './command-center-status.ts'
import followWaiting from './follow-waiting.host.tsx'
import inboxJump from './inbox-jump.host.tsx'
import { commandCenterTakeover, type DictationRegistration } from './voice-activity.ts'
import { waiting } from './waiting.ts'

/**
 * `count` includes `attention`: a count of 3 with an attention of 1 reads as one that needs the
 * person and two unread.
 */
const summaryOf = (numbers: Partial<NeedsYouReport>): NeedsYouReport => ({
  count: 0,
  attention: 0,
  urgent: null,
  working: 0,
  rows: [],
  askOrvane: null,
  ...numbers,
})
/**
 * `remote` follows the name unless it is given, so `machine(null, 2)` stands for this computer and
 * `machine('box', 2)` for a remote host.
 */
const machine = (name: string | null, waits: number, remote: string | null = name) => ({
  remote,
  name,
  machineKey: null,
  waiting: waits,
  windowId: 'w',
})

test.each([
  [undefined, [], 'loading', undefined],
  [{ count: 3 }, [], 'waiting', '3 unread'],
  [{ count: 3, attention: 1, urgent: 'failed' }, [], 'waiting', '1 needs you, 2 unread'],
  [{}, [machine(null, 2)], 'waiting', '2 on this computer'],
  [{}, [machine('box', 2), machine('lab', 1)], 'waiting', '3 on 2 machines'],
  [{ working: 4 }, [], 'working', '4 working'],
  [{}, [], 'quiet', 'Nothing needs you'],
] as const)('the top bar says of %j', (numbers, machines, state, sentence) => {
  // An undefined summary has to stay undefined, because that is what makes the status 'loading'.
  const summary = numbers && summaryOf(numbers)
  expect(commandCenterStatus(summary, machines, t)).toMatchObject({ state, ...(sentence && { sentence }) })
  const rows = commandCenterTipRows(summary, machines, t)
  // Tip rows for machines and for running work appear only above zero. The row with 'box' at 2 and
  // 'lab' at 1 expects two of them, and the row with 4 working expects one. While loading there
  // are no rows at all, hence the fallback to 0 below.
  const counts = [...machines.map((each) => each.waiting), summary?.working ?? 0].filter((count) => count > 0)
  expect(rows?.filter(({ kind }) => kind === 'machine' || kind === 'working').length ?? 0).toBe(counts.length)
})

test('other machines are named by their host, or by their windows where that says too little', () => {
  const entry = (id: string, remote: string | null, waits: number): WindowEntry => ({
    id,
    label: `Window ${id}`,
    remote,
    localMachine: remote === null,
    waiting: waits,
  })
  // The own window's 9 don't count, and 'lab' drops out with 0. Windows a and b share a host and
  // become one machine with the larger number, 3 and not 4, which points to window b.
  const entries = [entry('me', null, 9), entry('a', 'box', 1), entry('b', 'box', 3), entry('c', 'lab', 0)]
  expect(listOtherWaitingWindows(entries, 'me')).toEqual([{ ...machine('box', 3), windowId: 'b' }])
  // If the own id isn't among the entries, the list is empty.
  expect(listOtherWaitingWindows(entries, 'gone')).toEqual([])
  // With a key of their own, a and b are two machines. Both would be called 'box', so each takes
  // the label of its window instead.
  const keyed = entries.map((each) => ({ ...each, machineKey: each.id }))
  expect(listOtherWaitingWindows(keyed, 'me').map(({ name }) => name)).toEqual(['Window a', 'Window b'])
})

test('what runs in the window takes the middle over, and is stopped as its place asks', () => {
  const stop = vi.fn<DictationRegistration['stop']>()
  // The dictation's place is off screen here, and stopping it then passes 'keep-draft'.
  const dictation: DictationRegistration = { phase: 'recording', target: 'Chat', stop, isOnScreen: () => false }
  const reading = { status: 'Reading', stop: () => {} }
  const recording = commandCenterTakeover(dictation, reading, t)!
  expect(recording).toMatchObject({ kind: 'recording', label: 'Stop dictation in Chat' })
  recording.stop!()
  expect(stop).toHaveBeenCalledWith('keep-draft')
  // While transcribing, the property is absent and not just undefined, so no stop button is drawn.
  expect(commandCenterTakeover({ ...dictation, phase: 'transcribing' }, reading, t)).not.toHaveProperty('stop')
  // A registered dictation without a phase gives no takeover, even though something is being read
  // aloud. Only a missing registration lets the reading through.
  expect(commandCenterTakeover({ ...dictation, phase: undefined }, reading, t)).toBeUndefined()
  expect(commandCenterTakeover(undefined, reading, t)).toMatchObject({ kind: 'reading' })
})

const center = {
  side: 'center',
  order: 10,
  Component: () => (
    <CommandCenter
      voice={{ useDictation: () => undefined, useReadAloud: () => undefined }}
      windows={{ entries: [], selfId: null }}
    />
  ),
} as const

/**
 * The id doubles as label and as both times, so the ids alone fix the order of sessions by time.
 */
const sessionOf = (id: string, taskId: string | undefined, state: string) =>
  ({ id, taskId, state, archived: false, createdAt: id, lastActiveAt: id, label: id }) as SessionRecord
const taskOf = (id: string) =>
  ({ id, name: `Task ${id}`, status: 'active', hold: null, updatedAt: '', worktreeEntries: [] }) as never

// The read of terminals fails throughout this test, and what tasks and sessions say still has to
// get through.
test('a question reaches the top bar and the desktop, F8 visits each place, and the answer clears all', async () => {
  // Clears what an earlier test may have left, so that the numbers below can come only from the
  // sessions of this window.
  waiting.set(undefined)
  const reports: NeedsYouReport[] = []
  const sessions = [
    sessionOf('s3', 't1', 'waiting'),
    sessionOf('s2', undefined, 'waiting'),
    sessionOf('s1', 't2', 'unread'),
  ]
  const { router, queryClient } = await openTestWindow({
    pages: { 'task-detail': () => 'Task' },
    topBar: [center],
    hosts: [followWaiting, inboxJump],
    client: {
      app: { listTasks: async () => [taskOf('t1'), taskOf('t2')] },
      agent: { listSessions: async () => sessions },
      terminal: { list: () => Promise.reject(new Error('no terminals')) },
    },
    native: { window: { reportNeedsYou: (report) => void reports.push(report) } },
  })
  const middle = page.getByRole('button', { name: 'Go to the next one that needs you' })
  await expect.element(middle).toHaveAccessibleName(/2 need you, 1 unread$/)
  // A session with a task is titled by the task, and one without by its own label. The third row
  // is only required to exist.
  expect(reports.at(-1)).toMatchObject({ count: 3, attention: 2, rows: [{ title: 'Task t1' }, { title: 's2' }, {}] })

  const visited: string[] = []
  for (let press = 0; press < 4; press++) {
    // Each press waits until the address has changed. Otherwise the next press could start from
    // the old place and the list of visits would be wrong.
    const before = router.latestLocation.href
    await userEvent.keyboard('{F8}')
    await expect.poll(() => router.latestLocation.href).not.toBe(before)
    visited.push(router.latestLocation.href)
  }
  const places = ['/task-detail/t1?session=s3', '/dashboard?session=s2', '/task-detail/t2?session=s1']
  // Three places wait and F8 is pressed four times, so the last visit shows that the round starts
  // again at the first.
  expect(visited).toEqual([...places, places[0]])

  // Writes to the query cache directly, as if the sessions had been answered, without another call
  // to the client.
  queryClient.setQueryData(
    queryKeys.agentSessions(),
    sessions.map((session) => ({ ...session, state: 'idle' })),
  )
  // This window has no palette, so the button goes away altogether once nothing waits.
  await expect.element(middle).not.toBeInTheDocument()
  expect(reports.at(-1)).toMatchObject({ count: 0, rows: [] })
  await userEvent.keyboard('{F8}')
  await expect.element(page.getByText('Nothing needs you')).toBeInTheDocument()
})

test('F8 changes nothing behind a dialog, but a chosen command leads on, also from under the launcher', async () => {
  // A spy, because the address alone can't show that the key press was ignored: a jump that had
  // begun would have read the tasks.
  const listTasks = vi.fn<() => Promise<never[]>>(async () => [])
  let manager!: HotkeyManager
  // Page hands out the manager while it renders. It is unset before that, so the test waits for
  // the dialog before it uses it.
  const hold = (found: HotkeyManager | null) => void (manager = found!)
  const Page = () => (
    <Dialog open>
      {hold(useHotkeyManager())}
      <DialogContent aria-describedby={undefined}>
        <DialogTitle>Rename</DialogTitle>
      </DialogContent>
    </Dialog>
  )
  const { router } = await openTestWindow({
    pages: { dashboard: Page },
    hosts: [inboxJump],
    client: {
      app: { listTasks },
      agent: { listSessions: async () => [sessionOf('s2', undefined, 'waiting')] },
      terminal: { list: async () => [] },
    },
  })
  await expect.element(page.getByRole('dialog')).toBeVisible()
  await userEvent.keyboard('{F8}')
  expect(listTasks).not.toHaveBeenCalled()

  // The launcher now lies over the dialog that held the key back. Running the command by its id
  // still navigates, and closes the launcher on the way.
  openLauncher()
  manager.executeById('go-to-next-needs-you-task')
  await expect.poll(() => router.latestLocation.href).toBe('/dashboard?session=s2')
  expect(readLauncherState().launcherOpen).toBe(false)
})

test('where there is a palette, the middle opens it, and the way to what waits stands beside', async () => {
  await page.viewport(1280, 700)
  // Nothing in this window fills `waiting`, so it is set by hand. A summary of zeros means
  // 'quiet', whereas undefined would mean 'loading' and leave the arrow button enabled.
  waiting.set(summaryOf({}))
  await openTestWindow({
    topBar: [center],
    hosts: [goToCommands],
    flows: { 'go-to-palette': ({ mode }) => <p>Palette of {mode}</p> },
  })
  const next = page.getByRole('button', { name: 'Go to the next one that needs you' })
  await expect.element(next).toHaveAttribute('aria-disabled', 'true')
  const field = page.getByRole('button', { name: 'Go to a task or command. Nothing needs you' })
  // The closing P belongs to the palette's keys, which are drawn in the field only while nothing
  // waits.
  await expect.element(page.getByRole('banner')).toHaveTextContent(/^Go to a task or command.*P$/)
  await field.click()
  await expect.element(page.getByText('Palette of tasks')).toBeInTheDocument()
  waiting.set(summaryOf({ count: 2, attention: 1, urgent: 'failed' }))
  await expect.element(next).not.toHaveAttribute('aria-disabled')
  // The chips are parted by a space. The comma is found only in the sentence that the button's
  // name uses.
  await expect.element(page.getByRole('banner')).toHaveTextContent('1 needs you 1 unread')
})

test('beside much else in the bar, what waits shows whole numbers, never half of its words', async () => {
  await page.viewport(1280, 700)
  waiting.set(summaryOf({ count: 5, attention: 3, urgent: 'answer' }))
  // Filler that takes all but 200 pixels of the bar, 1080 of 1280, to leave the middle too little
  // room for words.
  const tabs = { side: 'start', order: 10, Component: () => <p style={{ width: 'calc(100vw - 200px)' }} /> } as const
  await openTestWindow({ topBar: [tabs, center], flows: { 'go-to-palette': () => null } })
  const words = page.getByText('3 need you', { exact: true })
  // The words stay in the document but hidden, and the button's name below still says them in
  // full.
  await expect.element(words).not.toBeVisible()
  await expect.element(page.getByRole('button', { name: /3 need you, 2 unread$/ })).toBeVisible()
})
