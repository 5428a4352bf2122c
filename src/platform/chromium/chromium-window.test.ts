/*
 * Checks that a new window waits until a Wayland desktop has taken it in before it sets its size.
 * A fake session keeps the bounds in a variable, and a timer overwrites them after 50 ms.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { ChromiumWindow } from './chromium-window.ts'
import type { DevtoolsSession } from './devtools.ts'
import { createIpc } from './ipc.ts'
import { SiteZooms } from './site-zooms.ts'
import { createTestLogger } from './testing/test-shell.ts'

test('on Wayland, a window keeps its size also where the desktop is late to take it in', async () => {
  vi.stubEnv('WAYLAND_DISPLAY', 'wayland-0')
  onTestFinished(() => void vi.unstubAllEnvs())
  let bounds = { left: 10, top: 10, width: 1050, height: 980, windowState: 'normal' }
  // Methods without an entry here get an empty object from the session, so attaching the page
  // needs no entries.
  const answers: Record<string, (params: { bounds: Partial<typeof bounds> }) => unknown> = {
    'Browser.getWindowBounds': () => ({ bounds }),
    'Browser.setWindowBounds': (params) => void (bounds = { ...bounds, ...params.bounds, left: bounds.left }),
  }
  const session = {
    send: async (method, params) => answers[method]?.(params as never) ?? {},
    on: () => () => {},
  } as DevtoolsSession
  const logger = createTestLogger()
  const holdText = () => ({ path: '', [Symbol.dispose]: () => {} })
  const window = new ChromiumWindow({
    id: 1,
    ipc: createIpc(logger),
    logger,
    opening: Promise.resolve({ browser: session, session, targetId: '', sendOn: () => {}, holdText }),
    siteZooms: new SiteZooms(),
    bounds: { width: 700, height: 500 },
  })
  // As the browser does it then, whatever size it was given before.
  setTimeout(() => (bounds = { ...bounds, left: 0, top: 0, width: 1050, height: 980 }), 50)
  await window.opened
  // If the size were set at once, the timer would put 1050 by 980 back. Here the window keeps
  // asking while it is at 10, 10, and sets 700 by 500 after the move to 0, 0.
  expect(window.normalBounds()).toEqual({ x: 0, y: 0, width: 700, height: 500 })
})
