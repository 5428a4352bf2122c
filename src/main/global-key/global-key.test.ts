/*
 * Runs the launcher shortcut against a fake set of held keys, one of which is refused, through
 * suspending, updating, resuming and releasing.
 */
import { expect, test, vi } from 'vitest'
import { registerGlobalLauncherShortcut } from './global-launcher-key.ts'

test('keys follow the settings, are free while one is recorded, and go for good', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  const held = new Set<string>()
  const hotkeys = {
    // `add` returns the set, so the answer is true for any key but Alt+T, which is refused without
    // being held.
    register: async (accelerator: string) => accelerator !== 'Alt+T' && Boolean(held.add(accelerator)),
    unregister: async (accelerator: string) => void held.delete(accelerator),
  }
  const key = registerGlobalLauncherShortcut(hotkeys, () => {}, { accelerators: ['Alt+T', 'Alt+N'] })
  await key.resume()
  expect([...held]).toEqual(['Alt+N'])
  expect(warn.mock.calls).toEqual([
    ['registerGlobalLauncherShortcut: failed to register Alt+T — shortcut may be in use'],
  ])

  await key.suspend()
  expect([...held]).toEqual([])
  // An update during suspension is only remembered; resuming takes Alt+M.
  await key.update({ accelerators: ['Alt+M'] })
  expect([...held]).toEqual([])
  await key.resume()
  expect([...held]).toEqual(['Alt+M'])
  await key.release()
  await key.resume()
  expect([...held]).toEqual([])
  warn.mockRestore()
})
