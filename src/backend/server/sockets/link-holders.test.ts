/*
 * Checks with a mocked router that a page can declare links only while it has a socket, and that
 * the router releases it when the last one goes.
 */
import { expect, test, vi } from 'vitest'
import { createSocketLinkHolders } from './link-holders.ts'

test('a page holds links for as long as one of its sockets is open', () => {
  const router = {
    declare: vi.fn<() => string[]>(() => ['orvane://task/1']),
    receives: vi.fn<() => boolean>(() => true),
    release: vi.fn<(...args: unknown[]) => void>(),
  }
  const holders = createSocketLinkHolders(router)
  const [first, second] = [{}, {}]
  expect(holders.declare('c1', {})).toEqual({ held: false, missed: [] })
  holders.connected('c1', first)
  holders.connected('c1', second)
  expect(holders.declare('c1', {})).toEqual({ held: true, missed: ['orvane://task/1'] })
  holders.disconnected('c1', first)
  // Reporting the same socket again changes nothing, because the page's set no longer holds it.
  holders.disconnected('c1', first)
  expect(router.release).not.toHaveBeenCalled()
  holders.disconnected('c1', second)
  expect(router.release).toHaveBeenCalledWith('ws:c1')
})
