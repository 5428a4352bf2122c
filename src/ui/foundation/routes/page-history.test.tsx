/*
 * Pushes an address while a step back is still under way, and expects that address to be shown in
 * the end.
 */
import { expect, onTestFinished, test } from 'vitest'
import { createPageHistory } from './page-history.ts'

test('what is navigated to while the browser goes back is where it ends', async () => {
  const history = createPageHistory()
  onTestFinished(() => history.destroy())
  const shown = () => expect.poll(() => location.hash)
  history.push('/first')
  await shown().toBe('#/first')
  history.push('/second')
  await shown().toBe('#/second')
  history.back()
  history.push('/third')
  await shown().toBe('#/third')
  // `/third` was pushed from `/first`, so it took the place of `/second` in the history.
  history.go(-1)
  await shown().toBe('#/first')
})
