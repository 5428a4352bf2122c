/*
 * Checks in a real browser which views `KeptViews` keeps as they were, and when it drops them. The
 * tests render it with one view inside and rerender it with another id, so that the view that was
 * left rests in the page beside the new one. Page values outside of React steer what goes on in a
 * view, even while it rests and gets no new children. `busy` and `loading` outlast a step, so the
 * first test sets each back to null before it goes on.
 */
import { Suspense, use, useEffect } from 'react'
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { Dialog, DialogContent, DialogTitle } from '#ui/components/primitives/dialog/dialog.tsx'
import { createHotkeyManager } from '#ui/components/primitives/hotkeys/hotkey-manager.ts'
import { KeyboardZone, useKeyboardZone } from '#ui/components/primitives/hotkeys/keyboard-zone.tsx'
import { useZoneCommand } from '#ui/components/primitives/hotkeys/use-zone-command.ts'
import { useEndsWithView, useIsSeen } from '#ui/foundation/kept-view.ts'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import { KeptViews } from './kept-views.tsx'

const busy = createPageValue<string | null>(null)
const loading = createPageValue<string | null>(null)
/**
 * It never settles, so a view that reads it stays suspended until `loading` names another one or
 * none.
 */
const never = new Promise(() => {})

/**
 * The input is uncontrolled: its text lives in the element alone. A text that is still there
 * proves that the view was kept, an empty field that it was drawn anew.
 */
function View({ id }: { id: string }) {
  useEndsWithView(usePageValue(busy) === id)
  if (usePageValue(loading) === id) use(never)
  return <input aria-label={id} />
}

const views = (shownId: string, ids = ['a', 'b', 'c', 'd']) => (
  <Suspense>
    <KeptViews shownId={shownId} ids={new Set(ids)}>
      <View id={shownId} />
    </KeptViews>
  </Suspense>
)

test('the last views stay as they were, unless they are gone or something begins in them', async () => {
  const { rerender } = await render(views('a'))
  const field = (name: string) => page.getByRole('textbox', { name, exact: true })
  const goTo = async (id: string, ids?: string[]) => {
    await rerender(views(id, ids))
    await expect.element(field(id)).toBeVisible()
    return (field(id).element() as HTMLInputElement).value
  }
  await userEvent.fill(field('a'), 'of a')
  await goTo('b')
  await userEvent.fill(field('b'), 'of b')
  expect(await goTo('a')).toBe('of a')
  // Filling `b` had put the focus there. It is taken from the resting view and not handed on to
  // `a`.
  expect(document.activeElement).toBe(document.body)

  // What a view has to load while nobody sees it hides no other one.
  loading.set('b')
  // Leaves a frame for `b` to suspend. Without it the next check could pass on the page as it was
  // before.
  await new Promise((resolve) => requestAnimationFrame(resolve))
  await expect.element(field('a')).toBeVisible()
  loading.set(null)
  expect(await goTo('b')).toBe('of b')

  // `b` is shown and `a` rests. Something that begins in a resting view ends it, so one input is
  // left and `a` comes back empty.
  busy.set('a')
  await expect.poll(() => document.querySelectorAll('input').length).toBe(1)
  busy.set(null)
  expect(await goTo('a')).toBe('')
  // `b` isn't among these ids and is dropped, so its `of b` is gone at the next visit.
  expect(await goTo('c', ['a', 'c'])).toBe('')
  expect(await goTo('b')).toBe('')

  await userEvent.fill(field('b'), 'of b')
  // Three views are kept, with the one that is shown. After `b`, the visits to `a`, `c` and `d`
  // fill these places and push it out.
  for (const id of ['a', 'c', 'd']) await goTo(id)
  expect(await goTo('b')).toBe('')
})

const asking = createPageValue<string | null>(null)
const seen = new Map<string, () => boolean>()
const found: string[] = []
const hotkeys = createHotkeyManager({ isMac: false, isDesktop: false })

function AskingView({ id }: { id: string }) {
  const isSeen = useIsSeen()
  // Stores the function, not its answer, so the test can ask about a view after it was left.
  useEffect(() => void seen.set(id, isSeen), [id, isSeen])
  const zone = useKeyboardZone()
  useZoneCommand(hotkeys.bus, 'chat-search', () => found.push(id), { zone, fallbackWhenNoZone: true })
  return (
    <>
      <p>Text of {id}</p>
      <Dialog open={usePageValue(asking) === id}>
        <DialogContent aria-describedby={undefined}>
          <DialogTitle>Question of {id}</DialogTitle>
        </DialogContent>
      </Dialog>
    </>
  )
}

test('what a view asks once it was left waits there, and keys are for the view that is seen', async () => {
  onTestFinished(hotkeys.attach())
  const askingViews = (shownId: string) => (
    <KeptViews shownId={shownId} ids={new Set(['a', 'b'])}>
      <KeyboardZone name="chat">
        <AskingView id={shownId} />
      </KeyboardZone>
    </KeptViews>
  )
  const { rerender } = await render(askingViews('a'))
  const question = page.getByRole('dialog', { name: 'Question of a' })
  await userEvent.click(page.getByText('Text of a'))
  await rerender(askingViews('b'))
  expect([seen.get('a')!(), seen.get('b')!()]).toEqual([false, true])
  // Both views listen for this command in zones of the same name, and the last click was inside
  // `a`. Still only `b`, which is seen, may answer.
  hotkeys.executeById('chat-search')
  expect(found).toEqual(['b'])

  asking.set('a')
  // A dialog that isn't there yet would satisfy the next check at once, so a wrong one gets a
  // frame to appear.
  await new Promise((resolve) => requestAnimationFrame(resolve))
  await expect.element(question).not.toBeInTheDocument()
  await rerender(askingViews('a'))
  await expect.element(question).toBeVisible()
})
