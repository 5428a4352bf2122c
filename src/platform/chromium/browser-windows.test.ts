/*
 * Plays a browser by hand to check when `watchBrowserWindows` calls a closed window the last one.
 * `hear` keeps the listeners by method, `tell` calls them as the browser would, and `asked`
 * collects the addresses to open.
 */
import { expect, test } from 'vitest'
import { watchBrowserWindows } from './browser-windows.ts'
import type { Browser } from './browser.ts'

test('a browser that opens a window is not left with its last one', async () => {
  const hear = new Map<string, (params: never) => void>()
  const tell = (method: string, params: object) => hear.get(`Target.${method}`)!(params as never)
  const asked: string[] = []
  const browser: Partial<Browser> = {
    session: {
      send: async () => ({}) as never,
      on: (method, listener) => {
        hear.set(method, listener as never)
        return () => {}
      },
    },
    attach: async () => browser.session!,
    openWindow: (url) => void asked.push(url),
    ended: new Promise(() => {}),
  }
  const closed: [string, boolean][] = []
  const windows = watchBrowserWindows(browser as Browser, {
    onClosed: (targetId, isLast) => void closed.push([targetId, isLast]),
    onStray: () => {},
    sendOn: () => {},
    holdText: () => ({ path: '', [Symbol.dispose]() {} }),
  })
  // A window is recognised by its address alone, so it must appear with the one that was asked for
  // last.
  const appear = (targetId: string) =>
    tell('targetInfoChanged', { targetInfo: { targetId, type: 'page', url: asked.at(-1) } })

  const first = windows.open()
  appear('first')
  await first
  const next = windows.open()
  // The browser has it already, but no address of it yet.
  tell('targetCreated', { targetInfo: { targetId: 'next', type: 'page', url: '' } })
  // Here no window of ours is left, but one is still expected: 0 + 1 is not zero, so `isLast` is
  // false.
  tell('targetDestroyed', { targetId: 'first' })
  appear('next')
  expect(await next).toMatchObject({ targetId: 'next' })
  tell('targetDestroyed', { targetId: 'next' })
  expect(closed).toEqual([
    ['first', false],
    ['next', true],
  ])
})
