/*
 * Checks how the question about a host's account moves between windows, using test windows that
 * record what is sent to their pages. The tests play the page's part: they read the notice, then
 * acknowledge or answer it over the native channels with its id. One test covers the order of
 * windows and which replies count, the other how callers with the same question share it.
 */
import { expect, test } from 'vitest'
import type { AccountChoiceNotice } from '#common/remote/account-choice.ts'
import { createTestWindow, type TestWindow } from '../../windows/testing/test-window.ts'
import { createAccountQuestions } from './account-questions.ts'

const attic = { id: 'attic', name: 'Attic', type: 'ssh', sshHost: 'attic' } as const
const question = { connectionName: 'Attic', serverEmail: 'ada@example.com', localEmail: 'bob@example.com' }

/** Windows by what they show: a saved connection, or nothing for this computer. */
function openWindows<Name extends string>(shown: Record<Name, string | undefined>) {
  const windows = Object.fromEntries(Object.keys(shown).map((name) => [name, createTestWindow()])) as {
    [Each in Name]: TestWindow
  }
  const all = Object.values<TestWindow>(windows)
  // Ids of windows mapped to the connection they show. A local window maps to undefined, the same
  // as an unknown one, which is how `shownConnection` marks this computer's pages.
  const shownIn = new Map(Object.entries(shown).map(([name, id]) => [windows[name as Name].id, id as string]))
  const questions = createAccountQuestions({
    windows: { main: () => all[0], list: () => all, kindOf: () => 'main' } as never,
    shownConnection: ({ id }) => shownIn.get(id),
  })
  const call = (window: TestWindow, channel: string, ...args: unknown[]) =>
    questions.channels[`native:remote:${channel}-account-choice`]!(window.page, ...args)
  // Dismissals are recorded in the same list, so only the events that show a question are picked
  // out.
  const notices = ({ page }: TestWindow) =>
    page.sent.flatMap(([event, notice]) => (event === 'remote:account-choice' ? [notice as AccountChoiceNotice] : []))
  // Polls because the question is sent some microtasks after the call, then takes the latest
  // notice, as an unanswered one is repeated.
  const asked = async (window: TestWindow) => {
    await expect.poll(() => notices(window)).not.toEqual([])
    return notices(window).at(-1)!
  }
  return { windows, questions, call, notices, asked }
}

test('the asking window shows the question first, then those that may know of the host', async () => {
  const { windows, questions, call, notices, asked } = openWindows({ barn: 'barn', attic: 'attic', local: undefined })
  // Not awaited, since the answer only comes once the test has replied for the windows below.
  const answer = questions.askerFor(attic, windows.local.id, new AbortController().signal)(question)
  const { id, ...shown } = await asked(windows.local)
  expect(shown).toEqual({ ...question, configId: 'attic' })
  // Declining passes the question on at once, without waiting for the acknowledgement time to run
  // out. The id stays the same in the next window, so `id` is used for both.
  call(windows.local, 'ack', id, false)
  await asked(windows.attic)
  call(windows.attic, 'ack', id, true)
  // Neither another window nor another word decides.
  call(windows.barn, 'answer', id, 'switch')
  // An unknown word throws but leaves the question open; the valid answer on the next line still
  // settles it.
  expect(() => call(windows.attic, 'answer', id, 'push')).toThrow('no answer')
  call(windows.attic, 'answer', id, 'switch')
  expect([await answer, notices(windows.barn)]).toEqual(['switch', []])

  // Without an asking window, the main one would come first, but that shows another host and is
  // left out. The attic window is asked, then the local one, and when both decline the result is
  // 'unavailable'.
  const unseen = questions.askerFor(attic, undefined, new AbortController().signal)(question)
  for (const window of [windows.attic, windows.local]) {
    // Both windows still have the notice of the first question in their records, so the test waits
    // for one with a new id before declining it.
    await expect.poll(() => notices(window).at(-1)?.id).not.toBe(id)
    call(window, 'ack', notices(window).at(-1)!.id, false)
  }
  expect(await unseen).toBe('unavailable')
})

test('windows that connect to a host at a time share one question, also when the first gives up', async () => {
  const { windows, questions, call, notices, asked } = openWindows({ one: undefined, two: undefined })
  // Each caller has its own signal, so that one can give up while the others go on waiting.
  const [first, second, third] = [new AbortController(), new AbortController(), new AbortController()]
  const answers = [
    questions.askerFor(attic, windows.one.id, first.signal)(question),
    questions.askerFor(attic, windows.two.id, second.signal)(question),
    questions.askerFor(attic, windows.two.id, third.signal)(question),
  ]
  const { id } = await asked(windows.one)
  // The second and third callers have joined the question in the first window, so theirs shows
  // nothing yet.
  expect(notices(windows.two)).toEqual([])
  // The shared question hangs on the first caller's signal. Aborting that rejects the first call
  // and takes the question off its page, while the other two see it as withdrawn and ask again.
  first.abort()
  await expect(answers[0]).rejects.toThrow('Operation cancelled')
  expect(windows.one.page.sent.at(-1)).toEqual(['remote:account-choice-dismiss', id])
  // The new question starts in the second caller's window under a new id, and the third caller
  // joins it: one 'keep' answers both.
  const next = await asked(windows.two)
  call(windows.two, 'answer', next.id, 'keep')
  expect(await Promise.all(answers.slice(1))).toEqual(['keep', 'keep'])
})
