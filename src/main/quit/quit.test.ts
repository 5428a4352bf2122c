/*
 * Tests the quit question, the close guard and the quitting sequence on test windows and a fake
 * desktop. Messages from pages are posted through a real IPC object, and assertions read what
 * windows were sent or which steps were recorded. The tests rely on the order of turns: a wait of
 * one immediate shows that nothing happened, and vi.waitFor covers what happens later.
 */
import { expect, test, vi } from 'vitest'
import { windowEvents } from '#contract/desktop-channels/host-bridge.ts'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import { createIpc } from '#platform/chromium/ipc.ts'
import { createTestLogger } from '#platform/chromium/testing/test-shell.ts'
import { createTestWindow, type TestWindow } from '../windows/testing/test-window.ts'
import { confirmQuit } from './ask-in-page.ts'
import { createCloseGuard } from './close-guard.ts'
import { guardWindowCloses } from './guarded-windows.ts'
import { buildQuitAllConfirmation, buildQuitConfirmation, type QuitCounts, type QuitTexts } from './quit-texts.ts'
import { createQuitting } from './quitting.ts'
import { createUnsavedPages } from './unsaved-pages.ts'

const logger = createTestLogger()
const idle = { sessions: 0, terminals: 0 }

// Rows without other profiles go through buildQuitConfirmation, so the update flag passed below
// does not show in them. The last row checks the order within this profile: ending sessions come
// before terminals, after a blank line.
test.each([
  [
    { ...idle, sessions: 2, unsavedWindows: 1 },
    [],
    '2 sessions aren’t finished.',
    'Their agents stay in the background, at work or waiting for you. 1 window has unsaved changes. Quitting discards them.',
  ],
  [{ ...idle, sessions: 1, endsSessions: true }, [], '1 session isn’t finished.', 'Quitting ends it.'],
  [
    { ...idle, unsavedWindows: 2 },
    [],
    '2 windows have unsaved changes.',
    'Quitting discards the changes in all of them.',
  ],
  [idle, ['Work'], 'This also quits the profile Work.', t('quitAll.detailUpdate', { count: 1 })],
  [
    { ...idle, terminals: 1, endingSessions: 1 },
    ['A', 'B'],
    'This also quits the profiles A and B.',
    `${t('quitAll.detailUpdate', { count: 2 })}\n\nIn this profile:\n1 session will be ended.\n1 terminal is still running a program. Quitting ends its program.`,
  ],
])('the question for %j beside %j', (counts, others, message, detail) =>
  expect(buildQuitAllConfirmation(counts, others, 'Orvane', t, true)).toMatchObject({ message, detail }),
)

/** The desktop's dialog always answers with its first button. */
function createDesktop(...windows: TestWindow[]) {
  const ipc = createIpc(logger)
  // Answering 0 means yes, so a confirmed quit in the tests below shows that the dialog was asked
  // and not the page.
  const message = vi.fn<() => Promise<number>>(async () => 0)
  // Delivers a message as if the given page had sent it, which lets a test speak for the wrong
  // page too.
  const post = ({ page }: TestWindow, channel: string, ...args: unknown[]) =>
    ipc.take(page, ['send', 0, channel, args], () => {})
  return { shell: { ipc, windows: () => windows, dialog: { message, open: null, save: null } }, message, post }
}

test.each(['answers', 'closes', 'refuses', 'is silent'] as const)('asked about the quit, a page %s', async (deed) => {
  const [window, other] = [createTestWindow({ focused: true }), createTestWindow()]
  const { shell, message, post } = createDesktop(window, other)
  // The limit of 1 ms makes the silent page fall back quickly. The question is sent before the
  // first await, so its id can be read on the next line.
  const isConfirmed = confirmQuit(buildQuitConfirmation(idle, 'Orvane', t), other, { shell, ackTimeoutMs: 1 })
  const { id } = window.page.sent[0]![1] as { id: string }
  // The right id from the wrong page. If it were accepted, the quit would be confirmed by index 0
  // without a dialog.
  post(other, windowEvents.promptAnswer, id, 0)
  if (deed !== 'is silent') post(window, windowEvents.promptAck, id, deed !== 'refuses')
  // Index 1 is the cancel button, so the quit is declined.
  if (deed === 'answers') post(window, windowEvents.promptAnswer, id, 1)
  // Closing after the acknowledgement counts as cancel: the result is false and no dialog opens.
  if (deed === 'closes') window.destroy()

  const isNative = deed === 'refuses' || deed === 'is silent'
  // A page that refuses or stays silent leads to one dialog and its yes, giving [true, 1]. The
  // other two cases give [false, 0].
  expect([await isConfirmed, message.mock.calls.length]).toEqual([isNative, Number(isNative)])
  // The page is told to dismiss the question just where it was withdrawn in favour of the dialog.
  expect(window.page.sent.slice(1)).toEqual(isNative ? [[windowEvents.promptDismiss, id]] : [])
})

/**
 * Keeps the quit out of play, so that a test sees the rules for unsaved work alone.
 */
const quiet = { isQuitting: () => false, wouldEndWith: () => false, quit: () => {} }

test('a window with unsaved work goes only when its page agrees, or is beyond help', async () => {
  const { shell, post } = createDesktop()
  const guard = createCloseGuard({ isTearingDown: () => false })
  const { attachCloseGuard: attach } = guardWindowCloses({ ...quiet, shell, guard, translate: () => t, logger })
  const openAsked = () => {
    const window = createTestWindow()
    attach(window)
    post(window, windowEvents.unsavedWork, true)
    // The first close sends the question and the second is held while that is pending, so the page
    // has received one message after two attempts.
    expect([window.tryClose(), window.tryClose(), window.page.sent.length]).toEqual([false, false, 1])
    return window
  }
  // Takes the request id from the newest message of the window in asked, which may differ from the
  // window that answers.
  const answer = (window: TestWindow, close: boolean | null, asked = window) => {
    post(window, windowEvents.closeAnswer, (asked.page.sent.at(-1)![1] as { requestId: number }).requestId, close)
    return window.destroyed
  }
  const [kept, saved, hung, mute] = [openAsked(), openAsked(), openAsked(), openAsked()]
  expect(guard.countUnsaved()).toBe(4)

  // An answer with another window's id is ignored. A no then keeps the window and clears its
  // request, so the next close asks again under a new id, and a yes to that one closes it.
  expect([answer(kept, true, saved), answer(kept, false), kept.tryClose(), answer(kept, true)]).toEqual([
    false,
    false,
    false,
    true,
  ])
  // Saving moves the open request to the dropped ones, and the yes that follows still closes the
  // window.
  post(saved, windowEvents.unsavedWork, false)
  expect(answer(saved, true)).toBe(true)
  // This window's question is still pending, which together with the hang lets the close pass.
  hung.events.emit('unresponsive')
  expect(hung.tryClose()).toBe(true)
  // Null says that the page can't ask, so the desktop's dialog does. That takes a few turns, hence
  // the wait.
  answer(mute, null)
  await vi.waitFor(() => expect(mute.destroyed).toBe(true))
})

test('the last window keeps the question that its close has brought, unless it hangs', () => {
  const window = createTestWindow()
  const { shell } = createDesktop(window)
  const guard = createCloseGuard({ isTearingDown: () => false })
  const quit = vi.fn<() => void>()
  // isQuitting turns true with the first call of quit, as it would while a real question stands.
  const asking = { isQuitting: () => quit.mock.calls.length > 0, wouldEndWith: () => true, quit }
  guardWindowCloses({ ...asking, shell, guard, translate: () => t, logger }).attachCloseGuard(window)
  // Each new page hears that it is to stay.
  window.page.events.emit('committed', window.page.url, false)
  expect(window.done).toEqual(['hold close'])
  // The second attempt comes while the quit is asking, and the responsive window still stays so
  // that its question isn't lost.
  expect([window.tryClose(), window.tryClose(), quit.mock.calls.length > 0]).toEqual([false, false, true])
  // Hanging during a quit skips the check for the last window. With no unsaved work the guard then
  // allows the close.
  window.events.emit('unresponsive')
  expect(window.tryClose()).toBe(true)
})

test('a page with unsaved work gives way only when the person agrees, or when it has saved that', async () => {
  const window = createTestWindow()
  const { shell, post } = createDesktop(window)
  const guard = createCloseGuard({ isTearingDown: () => false })
  guardWindowCloses({ ...quiet, shell, guard, translate: () => t, logger }).attachCloseGuard(window)
  const pages = createUnsavedPages({ shell, guard, translate: () => t })
  // Reads the id from the newest message to the page, so a question must have been sent before
  // this is called.
  const answer = (index: number) => {
    const { id } = window.page.sent.at(-1)![1] as { id: string }
    post(window, windowEvents.promptAck, id, true)
    post(window, windowEvents.promptAnswer, id, index)
  }
  // With nothing unsaved, replacing is allowed at once and there is nothing to wait for.
  expect([await pages.mayReplace(window), pages.untilReplaceable(window)]).toEqual([true, undefined])
  post(window, windowEvents.unsavedWork, true)
  // Index 0 gives the work up and index 1 keeps it. Nothing replaces the page in between, so its
  // work is still unsaved in the second round.
  for (const [index, isGivenUp] of [true, false].entries()) {
    const asked = pages.mayReplace(window)
    // The same key, pressed again.
    expect(await pages.mayReplace(window)).toBe(false)
    answer(index)
    expect(await asked).toBe(isGivenUp)
  }

  const settled: string[] = []
  void pages.untilReplaceable(window)!.then(() => settled.push('saved'))
  // The person keeps the work, which must not end the wait.
  answer(1)
  // One immediate lets settled promises run their callbacks, so the empty list shows that the wait
  // really goes on.
  await new Promise(setImmediate)
  expect(settled).toEqual([])
  post(window, windowEvents.unsavedWork, false)
  await vi.waitFor(() => expect(settled).toEqual(['saved']))
  // The second way out: the person gives the work up, and the wait ends although nothing was
  // saved.
  post(window, windowEvents.unsavedWork, true)
  const givenUp = pages.untilReplaceable(window)
  answer(0)
  await givenUp
})

/**
 * Builds a quit that logs its steps in order and holds each question open until answer is called.
 * No window is open, so keepAliveChanged can lead to the end.
 */
function startQuitting(counts: QuitCounts, keepsAgents = true) {
  const steps: string[] = []
  const answers: ((isConfirmed: boolean) => void)[] = []
  const quitting = createQuitting({
    app: { exit: async () => steps.push('exit') as never, onExit() {}, onBeforeQuit: () => () => {} },
    count: async () => counts,
    ask({ confirmLabel }: QuitTexts) {
      steps.push(confirmLabel)
      return new Promise((resolve) => answers.push(resolve))
    },
    agentsOutliveUs: () => true,
    keepsAgents: () => keepsAgents,
    hasWindows: () => false,
    reopenWindow: () => void steps.push('reopen'),
    translate: () => t,
    logger,
  })
  // Counting comes before asking, so the question may not be there yet. Calling the missing
  // resolver throws, and vi.waitFor tries again until it exists.
  const answer = (isConfirmed: boolean) => vi.waitFor(() => answers.shift()!(isConfirmed))
  return { quitting, steps, answer }
}

test('a quit asks once, and takes the other profiles along before it ends', async () => {
  const { quitting, steps, answer } = startQuitting({ ...idle, sessions: 1 })
  quitting.join({ otherProfileNames: () => ['Work'], beforeExit: async ({ mode }) => steps.push(mode) })
  const quit = quitting.quit({ mode: 'delete' })
  // The first quit is still asking, so the second declines at once instead of showing another
  // question.
  expect(await quitting.quit()).toBe(false)
  await answer(true)
  await quit
  // The mode delete ends agents whatever the setting says. With another profile beside it, the
  // session is told as ending, which explains the label. The participant's step comes before the
  // exit.
  expect([steps, quitting.endsSessions()]).toEqual([['Quit all and end sessions', 'delete', 'exit'], true])
})

test('without windows the instance ends when nothing keeps it, and a no brings a window back', async () => {
  const quiet = startQuitting(idle)
  // A keeper that answers true makes the instance stay although no window is open.
  const release = quiet.quitting.keepAlive(() => true)
  quiet.quitting.keepAliveChanged()
  // The check runs in an immediate, so waiting for one shows that no quit has begun.
  await new Promise(setImmediate)
  expect(quiet.quitting.isQuitting()).toBe(false)
  // Releasing the keeper does not check by itself, so the change has to be announced.
  release()
  quiet.quitting.keepAliveChanged()
  await vi.waitFor(() => expect(quiet.steps).toEqual(['exit']))

  // A busy terminal brings up the question even without a window, and declining it opens one
  // again.
  const busy = startQuitting({ ...idle, terminals: 1 })
  busy.quitting.keepAliveChanged()
  await busy.answer(false)
  await vi.waitFor(() => expect(busy.steps).toEqual(['Quit Orvane', 'reopen']))
})

test('work that must not be broken off ends before the instance does, with its last window gone or by a quit', async () => {
  // Both ways wait on the same promise: the last window's end stops at the check for unfinished
  // work, while the quit runs up to the wait before its exit.
  for (const isAsked of [false, true]) {
    const { quitting, steps } = startQuitting(idle)
    const { promise, resolve } = Promise.withResolvers<string>()
    const work = quitting.finishFirst(promise.then((word) => steps.push(word)))
    quitting.keepAliveChanged()
    if (isAsked) void quitting.quit()
    await new Promise(setImmediate)
    expect(steps).toEqual([])
    resolve('deleted')
    await work
    // The end of the work triggers another check. After a quit that check finds the quit under way
    // and does nothing, so exit appears once in both rounds.
    await vi.waitFor(() => expect(steps).toEqual(['deleted', 'exit']))
  }
})

test.each([
  { end: 'a quit', mode: 'self', isTheirs: true },
  { end: 'an update', mode: 'update', isTheirs: false },
  { end: 'a signal, which goes past the quit', mode: null, isTheirs: true },
] as const)('where agents are not to go on, they end with $end: $isTheirs', async ({ mode, isTheirs }) => {
  // The setting says that agents end with the instance. A quit takes that into its request, an
  // update leaves it out, and without any request the setting itself decides.
  const { quitting } = startQuitting(idle, false)
  if (mode) await quitting.quit({ mode })
  // With agents ending anyway there is no choice to offer, so the second value is false in each
  // case.
  expect([quitting.endsSessions(), quitting.offersEndSessions()]).toEqual([isTheirs, false])
})
