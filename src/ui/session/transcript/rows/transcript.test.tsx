/*
 * Drives the transcript in a real browser and measures where its rows stand on the screen while
 * rows arrive, grow or come back. The usual path is to open a view, let some frames pass, note the
 * top of a row, then change something with real input or with `show`, and compare the new top with
 * the noted one. Frames are counted because drawing and scrolling settle over several of them.
 * Where the moment isn't known, `expect.poll` waits instead. One pixel of movement, or two at the
 * end, is tolerated for rounding.
 */
import { describe, expect, test, vi } from 'vitest'
import { cdp, userEvent } from 'vitest/browser'
import { centreOf, finger } from '#ui/components/testing/real-input.ts'
import type { TranscriptEntry } from '../stream/entries.ts'
import { distanceToEnd } from './list/scroll-view.ts'
import type { ReadingPlace } from '../reading/reading-place.ts'
import { frames, numberedRows, openTranscript, viewOf } from './testing/test-page.tsx'

/**
 * Narrows the browser's protocol session to the two commands used here, so that the casts of
 * `cdp()` accept no other method name.
 */
interface Protocol {
  send(method: 'Input.dispatchMouseEvent', event: object): Promise<unknown>
  send(method: 'HeapProfiler.collectGarbage'): Promise<unknown>
}

/** A real turn of the wheel, which the browser answers as it does for a person. */
const turnWheel = (deltaY: number) =>
  (cdp() as Protocol).send('Input.dispatchMouseEvent', { type: 'mouseWheel', x: 300, y: 300, deltaX: 0, deltaY })
/**
 * Probes the same column, x = 300, in which the wheel turns. Where no row is drawn the answer is
 * null or undefined, which the first test counts as a gap.
 */
const rowAt = (y: number) => document.elementFromPoint(300, y)?.closest<HTMLElement>('[data-conversation-row]')
/**
 * Looks 15 pixels below the top of the viewport, and throws if no row is there, so rows have to be
 * drawn before it is called.
 */
const firstVisibleRow = () => rowAt(15)!.dataset.conversationRow!

const reply = (text: string): TranscriptEntry => ({
  type: 'assistant',
  id: 'reply',
  sessionId: 'session',
  content: [{ type: 'text', text }],
})
/**
 * Has the same id as `reply`, which ties the preview to that row. It holds the whole text so far,
 * not just the added part.
 */
const writtenSoFar = (text: string) => ({ id: 'reply', content: [{ type: 'text' as const, text }] })

test('a long session opens on its latest rows, and scrolls without a gap', async () => {
  const transcript = await openTranscript({ transcript: viewOf(numberedRows(0, 5000)) })
  await expect.poll(() => transcript.topOf('row-4999')).toBeDefined()
  await frames(3)
  expect(transcript.distanceToEnd()).toBeLessThanOrEqual(2)
  // There are 5000 rows, but only those around the visible part may be in the document.
  expect(document.querySelectorAll('[data-conversation-row]').length).toBeLessThan(60)

  // Collects the heights at which no row was found, so that a failure shows where the gap was.
  // Sampling in each frame catches gaps that close again before the turn is over.
  const gaps: number[] = []
  for (let turn = 0; turn < 40; turn++) {
    await turnWheel(-400)
    await frames(2, () => gaps.push(...[20, 300, 580].filter((y) => !rowAt(y))))
  }
  expect(gaps).toEqual([])
  // The 40 turns ask for 16,000 pixels in total. The lower bound leaves room for rows above that
  // get their real size on the way.
  expect(transcript.distanceToEnd()).toBeGreaterThan(10_000)
})

/**
 * The 80 lines of output make the step tall once it is open, so its beginning and the end of the
 * list are clearly different places to be.
 */
const step: TranscriptEntry = {
  type: 'tool_call',
  id: 'step',
  sessionId: 'session',
  toolCallId: 'step',
  title: 'Look around',
  status: 'completed',
  rawOutput: 'one of many lines\n'.repeat(80),
}

describe('while the agent writes', () => {
  // The step comes right before the empty reply, so opening it pushes the end away. `row-56` is a
  // few rows further up, with `row-57` to `row-59` between it and the step.
  const rows = [...numberedRows(0, 60), step, reply('')]
  const messages = viewOf(rows).messages
  // With `isSettled: false` the test acts right after the first write, without the 30 frames in
  // which the list can finish drawing and measuring.
  const open = async ({ isSettled = true } = {}) => {
    const transcript = await openTranscript({ transcript: viewOf(messages), turnActive: true })
    let text = ''
    // Each call adds 6 × 34 = 204 characters to the text of the earlier calls. The messages stay
    // the same; only the preview grows.
    const write = async () => {
      text += 'a few more words in the last row, '.repeat(6)
      await transcript.show({ transcript: viewOf(messages, { streamingPreview: writtenSoFar(text) }) })
    }
    await write()
    if (isSettled) await frames(30)
    /** How far what is read moves on the screen. Rows further up may get their size meanwhile, so `scrollTop` tells nothing. */
    const movesWhileWriting = async (rowId: string) => {
      // The top is noted once, and each of the 12 × 3 = 36 samples is compared with it. A slow
      // drift therefore adds up and shows, which a comparison between neighbouring frames would
      // miss.
      const top = transcript.topOf(rowId)!
      const moves: number[] = []
      for (let count = 0; count < 12; count++) {
        await write()
        await frames(3, () => moves.push(Math.abs(transcript.topOf(rowId)! - top)))
      }
      return Math.max(...moves)
    }
    return { transcript, write, movesWhileWriting }
  }

  test('the view follows text that grows inside the last row', async () => {
    const { transcript, write } = await open()
    for (let count = 0; count < 12; count++) {
      await write()
      await frames(3)
    }
    await expect.poll(transcript.distanceToEnd).toBeLessThanOrEqual(2)
    expect(transcript.screen.getByRole('button', { name: 'Scroll to bottom' }).query()).toBeNull()
  })

  test('who scrolls up is never pulled back, until they are at the bottom again', async () => {
    const { transcript, write, movesWhileWriting } = await open()
    // A small turn is the hard case: 30 pixels from the end must already count as having left it.
    // Waiting for exactly 30 also makes sure that the wheel has taken effect before a row is
    // picked.
    await turnWheel(-30)
    await expect.poll(transcript.distanceToEnd).toBe(30)
    expect(await movesWhileWriting(firstVisibleRow())).toBeLessThanOrEqual(1)

    await turnWheel(5000)
    await expect.poll(transcript.distanceToEnd).toBeLessThanOrEqual(2)
    // Being at the end doesn't show that the view follows again; staying there after another write
    // does.
    await write()
    await expect.poll(transcript.distanceToEnd).toBeLessThanOrEqual(2)
  })

  /** The list draws what is in sight first, and the rows above it some frames later. */
  const buttonIn = (rowId: string) =>
    vi.waitUntil(() => document.querySelector<HTMLElement>(`[data-conversation-row="${rowId}"] button`))
  const press = (element: HTMLElement) => element.click()
  // Focusing makes the browser itself scroll the element into view, without a wheel or key event
  // that would announce the move.
  const focus = (element: HTMLElement) => element.focus()

  test.each([
    { name: 'opens a step reads it from its beginning', rowId: 'step', turn: press, isSettled: true },
    { name: 'opens a step at once reads it from its beginning', rowId: 'step', turn: press, isSettled: false },
    { name: 'goes up with the keyboard stays there', rowId: 'row-56', turn: focus, isSettled: true },
    { name: 'goes up with the keyboard at once stays there', rowId: 'row-56', turn: focus, isSettled: false },
  ])('who $name', async ({ rowId, turn, isSettled }) => {
    const { transcript, movesWhileWriting } = await open({ isSettled })
    turn(await buttonIn(rowId))
    expect(await movesWhileWriting(rowId)).toBeLessThanOrEqual(1)
    // Rules out that the row merely stood still because the end was still in view.
    expect(transcript.distanceToEnd()).toBeGreaterThan(100)
  })

  test('who goes up with the keyboard stays there while a row below them grows', async () => {
    const { transcript } = await open({ isSettled: false })
    focus(await buttonIn('row-56'))
    // Read right after the focus, with no frame in between, so it is the place to which the
    // browser has just scrolled.
    const top = transcript.topOf('row-56')!
    // Replaces the row directly below the focused one with 400 × 16 = 6400 characters. The id has
    // to come after the spread, or it would stay `reply`.
    const longer = { ...reply('many more words '.repeat(400)), id: 'row-57' }
    // The browser has not told of the move yet.
    await transcript.show({ transcript: viewOf(messages.map((row) => (row.id === longer.id ? longer : row))) })
    await frames(5)
    // With 0 digits, `toBeCloseTo` accepts a difference of less than half a pixel.
    expect(transcript.topOf('row-56')).toBeCloseTo(top, 0)
  })

  test('the button leads back to the end, and the view follows again', async () => {
    const { transcript, write } = await open()
    await turnWheel(-900)
    await transcript.screen.getByRole('button', { name: 'Scroll to bottom' }).click()
    await expect.poll(transcript.distanceToEnd).toBeLessThanOrEqual(2)
    await write()
    await write()
    await expect.poll(transcript.distanceToEnd).toBeLessThanOrEqual(2)
    expect(transcript.screen.getByRole('button', { name: 'Scroll to bottom' }).query()).toBeNull()
  })

  test('a tap, keys in a field and a selected text are no wish to leave the end', async () => {
    const { transcript, write } = await open()
    const words = transcript.screen.getByText('a few more words').last()
    // The finger goes down and up in one place, without a move between, so nothing is scrolled.
    await finger.down(centreOf(words.element()))
    await finger.up()
    await write()
    await write()
    await expect.poll(transcript.distanceToEnd).toBeLessThanOrEqual(2)

    // In a field these keys move the caret, while outside one they could scroll the list. The key
    // events still bubble up through the row to the list.
    const field = document.createElement('textarea')
    document.querySelector('[data-conversation-row="reply"]')!.append(field)
    field.focus()
    await userEvent.keyboard('{ArrowUp}{Home}')
    field.blur()
    // The double click selects a word, and the selection is still there while the next writes
    // arrive.
    await userEvent.click(words, { clickCount: 2 })
    await write()
    await write()
    await expect.poll(transcript.distanceToEnd).toBeLessThanOrEqual(2)
  })
})

describe('loading an earlier page', () => {
  const later = numberedRows(0, 80)

  test.each([
    { name: 'in the middle', wheel: -1500 },
    { name: 'at the very top', wheel: -100_000 },
  ])('leaves what is read where it is, $name', async ({ wheel }) => {
    const transcript = await openTranscript({ transcript: viewOf(later) })
    await frames(10)
    await turnWheel(wheel)
    await frames(10)
    const rowId = firstVisibleRow()
    const top = transcript.topOf(rowId)!
    const moves: number[] = []
    // The hold begins before the rows arrive and ends ten frames after. Sampling goes on for 20
    // more frames, because letting go must not move the row either.
    const release = transcript.controls.holdFirstVisibleRow()
    await transcript.show({ transcript: viewOf([...numberedRows(-200, 0), ...later]) })
    await frames(10, () => moves.push(Math.abs(transcript.topOf(rowId)! - top)))
    release()
    await frames(20, () => moves.push(Math.abs(transcript.topOf(rowId)! - top)))
    expect(Math.max(...moves)).toBeLessThanOrEqual(1)
  })

  test('by its button, whose place is empty once everything is there', async () => {
    const whole = [...numberedRows(-200, 0), ...later]
    const view = { messages: later, baseSeq: 200 }
    // Builds a source of earlier rows. By default its `loadPage` reports success without adding
    // any, which is enough until the real one is set below.
    const pages = (baseSeq: number, loadPage = async (): Promise<'loaded'> => 'loaded') => ({ baseSeq, loadPage })
    const transcript = await openTranscript({ transcript: viewOf(later, view), pages: pages(200) })
    await frames(10)
    await turnWheel(-100_000)
    await frames(10)
    const top = transcript.topOf('row-0')!
    const moves: number[] = []
    // Adds the rows before it answers, so the samples are taken while the load is still under way.
    // A `baseSeq` of 0 says that nothing earlier is left.
    const loadPage = async (): Promise<'loaded'> => {
      await transcript.show({ transcript: viewOf(whole), pages: pages(0) })
      await frames(20, () => moves.push(Math.abs(transcript.topOf('row-0')! - top)))
      return 'loaded'
    }
    await transcript.show({ pages: pages(200, loadPage) })
    await transcript.screen.getByRole('button', { name: 'Show earlier messages' }).click()
    await expect.element(transcript.screen.getByText('Earlier messages loaded')).toBeInTheDocument()
    // The click doesn't wait for the load, so the 20 samples have to be complete before they are
    // judged.
    await expect.poll(() => moves.length).toBe(20)
    expect(Math.max(...moves)).toBeLessThanOrEqual(1)
    // The pressed button is gone once everything is loaded, and the focus has to go to the list
    // instead of getting lost with it.
    expect(document.activeElement).toBe(transcript.node())
  })

  test('takes along who scrolls on meanwhile', async () => {
    const transcript = await openTranscript({ transcript: viewOf(later) })
    await frames(10)
    await turnWheel(-1500)
    await frames(5)
    const release = transcript.controls.holdFirstVisibleRow()
    await turnWheel(-200)
    await frames(5)
    // Picked after the second turn, not when the hold began. A hold that stuck to its first place
    // would undo the 200 pixels scrolled meanwhile, and this row would move.
    const rowId = firstVisibleRow()
    const top = transcript.topOf(rowId)!
    await transcript.show({ transcript: viewOf([...numberedRows(-200, 0), ...later]) })
    release()
    await frames(20)
    expect(Math.abs(transcript.topOf(rowId)! - top)).toBeLessThanOrEqual(1)
  })
})

test('a view that comes back is where it was', async () => {
  const places = new Map<string, ReturnType<ReadingPlace['read']>>()
  const positionMemory: ReadingPlace = {
    key: 'pane',
    read: () => places.get('pane') ?? null,
    write: (position) => void places.set('pane', position),
  }
  const view = { transcript: viewOf(numberedRows(0, 400)), positionMemory }
  const first = await openTranscript(view)
  await frames(10)
  // At the end, the word `end` is stored rather than a row, so a view that comes back can open on
  // rows that are newer by then.
  expect(places.get('pane')).toBe('end')
  await turnWheel(-4000)
  await frames(10)
  const rowId = firstVisibleRow()
  const top = first.topOf(rowId)!
  await first.screen.unmount()

  const second = await openTranscript(view)
  // Until the row is drawn its top counts as infinitely far away, so the poll goes on. The check
  // after 30 more frames shows that rows measured later don't push it off.
  await expect.poll(() => Math.abs((second.topOf(rowId) ?? Infinity) - top)).toBeLessThanOrEqual(1)
  await frames(30)
  expect(Math.abs(second.topOf(rowId)! - top)).toBeLessThanOrEqual(1)
})

test('who scrolled a busy page comes back to where they were, and leaves that place by keyboard, too', async () => {
  // Without a `positionMemory` the place is stored under `anchorKey`. A random key keeps places
  // from other runs out of this test.
  const view = { transcript: viewOf(numberedRows(0, 400)), anchorKey: crypto.randomUUID() }
  const first = await openTranscript(view)
  await frames(10)
  const list = first.node()
  // Blocks the page for 400 milliseconds at each wheel event, so that the scrolling and the news
  // of it reach the list late.
  list.addEventListener('wheel', () => {
    const busyUntil = performance.now() + 400
    while (performance.now() < busyUntil);
  })
  // Set up before the wheel turns, or the event could be missed. A `scrollend` within 3000 pixels
  // of the end is ignored, as the long turn isn't done by then.
  const hasComeToRest = new Promise<void>((resolve) => {
    list.addEventListener('scrollend', () => distanceToEnd(list) > 3000 && resolve())
  })
  await turnWheel(-4000)
  await hasComeToRest
  const rowId = firstVisibleRow()
  const top = first.topOf(rowId)!
  await first.screen.unmount()

  const second = await openTranscript(view)
  await expect.poll(() => Math.abs((second.topOf(rowId) ?? Infinity) - top)).toBeLessThanOrEqual(1)
  const topOfButton = (button: Element) => button.getBoundingClientRect().top
  // Picks a drawn button whose top is above -50 or below 650. One at 700 is 400 away from 300 and
  // fits; one at 500 is only 200 away.
  const button = [...second.node().querySelectorAll('button')].find((each) => Math.abs(topOfButton(each) - 300) > 350)!
  button.focus()
  const place = topOfButton(button)
  await frames(20)
  expect(Math.abs(topOfButton(button) - place)).toBeLessThanOrEqual(1)
})

test.each([
  { name: 'a prompt', anchorSeq: 1400, rowId: 'row-140' },
  { name: 'a reply that went on after it', anchorSeq: 2005, rowId: 'row-201' },
])('a row that was searched for stands in sight: $name', async ({ anchorSeq, rowId }) => {
  // Numbers the rows in tens, which leaves room between them. 1400 is exactly `row-140`, while
  // 2005 falls between `row-200` at 2000 and `row-201` at 2010, and the later one is expected.
  const rows = numberedRows(0, 400).map((row, index) => ({ ...row, sourceSeq: index * 10 }))
  const transcript = await openTranscript({ transcript: viewOf(rows) })
  await frames(5)
  const onStartApplied = vi.fn<() => void>()
  await transcript.show({ start: { query: 'words', anchorSeq }, onStartApplied })
  await frames(20)
  expect(onStartApplied).toHaveBeenCalled()
  expect(transcript.topOf(rowId)).toBeCloseTo(96, 0)
  // The start is taken away first, so that the jump to index 20 is the only target. Index and row
  // number agree, because the rows begin at 0.
  await transcript.show({ start: null })
  transcript.controls.scrollToIndex(20)
  await expect.poll(() => Math.abs(transcript.topOf('row-20') ?? Infinity)).toBeLessThanOrEqual(1)
})

test('a transcript in a hidden pane waits for room, and then opens on its latest rows', async () => {
  const transcript = await openTranscript({ transcript: viewOf(numberedRows(0, 200)), width: 0 })
  await frames(10)
  // At zero width no row may be drawn, as it couldn't be measured in a useful way.
  expect(document.querySelector('[data-conversation-row]')).toBeNull()
  await transcript.show({ width: 900 })
  await expect.poll(() => transcript.topOf('row-199')).toBeDefined()
  await expect.poll(transcript.distanceToEnd).toBeLessThanOrEqual(2)
})

test('transcripts that were left take up no memory', async () => {
  // Keeps the strong references inside a function of its own: only the `WeakRef` gets out, so the
  // test itself doesn't keep a list alive.
  async function openAndLeave(firstRow: number) {
    const { node, screen } = await openTranscript({ transcript: viewOf(numberedRows(firstRow, firstRow + 50)) })
    const left = new WeakRef(node())
    await screen.unmount()
    return left
  }
  const left: WeakRef<HTMLElement>[] = []
  for (let firstRow = 0; firstRow < 200; firstRow += 50) left.push(await openAndLeave(firstRow))
  await expect
    .poll(async () => {
      // Collects before each count, because a `WeakRef` lets go only after a collection. Of the
      // four lists, at most one may remain.
      await (cdp() as Protocol).send('HeapProfiler.collectGarbage')
      return left.filter((list) => list.deref()).length
    })
    // The browser remembers the last one.
    .toBeLessThanOrEqual(1)
})
