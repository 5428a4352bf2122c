/*
 * Draws a bare component around the hook and checks which requests reach `write` as the composer
 * is shown, hidden and made inactive.
 */
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { useDeferredComposerWrite } from './deferred-write.ts'

test('what is to go into a hidden composer goes there once, when it is shown', async () => {
  const write = vi.fn<(text: string) => void>()
  let writeWhenShown!: (text: string, expanding: boolean) => void
  function View({ shown, active = true }: { shown: boolean; active?: boolean }) {
    writeWhenShown = useDeferredComposerWrite(shown, active, write, () => {})
    return null
  }
  const { rerender } = await render(<View shown={false} />)
  writeWhenShown('first', false)
  writeWhenShown('second', false)
  await rerender(<View shown />)
  // The first drawing with `shown` has taken the request already, so this one finds nothing left
  // to write.
  await rerender(<View shown />)
  expect(write.mock.calls).toEqual([['second']])

  await rerender(<View shown={false} />)
  writeWhenShown('dropped', false)
  await rerender(<View shown={false} active={false} />)
  await rerender(<View shown />)
  await rerender(<View shown={false} />)
  // With `expanding` true, the request outlives the drawing with `active` false below, which
  // discarded 'dropped'.
  writeWhenShown('kept', true)
  await rerender(<View shown={false} active={false} />)
  await rerender(<View shown />)
  expect(write.mock.calls).toEqual([['second'], ['kept']])
})
