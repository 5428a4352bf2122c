/*
 * Checks which writes are in localStorage after a page is hidden and after it comes back.
 */
import { expect, test } from 'vitest'
import { finishOrLeave, listLeftWrites } from './left-writes.ts'

test('a page leaves what is unfinished, and takes it back when the browser had only set it aside', async () => {
  const [first, second] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const write = { store: 'test', key: 'k' }
  // Pages of other tests leave theirs in the same browser.
  const ofTest = () => listLeftWrites().filter(({ store }) => store === write.store)
  const left = () => ofTest().map(({ key, readValue }) => [key, readValue(undefined)])
  const writing = finishOrLeave({ ...write, value: 'a' }, () => first.promise)
  void finishOrLeave({ ...write, value: 'ab' }, () => second.promise)
  // Finishing 'a' doesn't clear the entry, since 'ab' has taken its place as the latest write.
  // That one never completes, so it is what `pagehide` leaves.
  first.resolve()
  await writing
  expect(left()).toEqual([])
  dispatchEvent(new PageTransitionEvent('pagehide'))
  expect(left()).toEqual([['k', 'ab']])
  dispatchEvent(new PageTransitionEvent('pageshow', { persisted: true }))
  expect(left()).toEqual([])
})
