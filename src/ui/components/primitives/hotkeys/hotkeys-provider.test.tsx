/*
 * Runs the provider in a real browser page, with real key presses or hand-made keyboard events.
 * `Command` registers a handler that writes its id and zone to `ran`, so the order of the entries
 * shows who was asked and when. One test goes to the manager directly, because it needs macOS
 * rules whatever the platform of the browser is. The host's functions are mocks, set before each
 * test and taken away after it.
 */
import { QueryClientProvider } from '@tanstack/react-query'
import type { ReactNode } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { HotkeyCatalog } from '#contract/hotkeys/catalog.ts'
import { hotkeyOverridesKey } from '#contract/hotkeys/overrides.ts'
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import { BackendClientProvider } from '#ui/foundation/client/backend-client.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { useLayerHandler } from '../layers/use-layer-handler.ts'
import { Popover, PopoverContent } from '../popover/popover.tsx'
import { commandDeclined } from './command-bus.ts'
import { createHotkeyManager } from './hotkey-manager.ts'
import { useCommandBus } from './hotkeys-context.ts'
import { HotkeysProvider } from './hotkeys-provider.tsx'
import { KeyboardZone, useKeyboardZone } from './keyboard-zone.tsx'
import { ShortcutLabel } from './keycaps.tsx'
import { useZoneCommand, type ZoneCommandOptions } from './use-zone-command.ts'

/**
 * Shared by the tests of this file and emptied in place before each one, as the components hold on
 * to this same array.
 */
const ran: string[] = []
const close = vi.fn<() => void>()
const reportAvailableCommands = vi.fn<(commands: readonly string[]) => void>()

beforeEach(() => {
  ran.length = 0
  // Has to be there before a page renders: the provider asks whether it is on the desktop just
  // once, when it creates its manager.
  Object.assign(globalThis, { __native: { window: { close, reportAvailableCommands } } })
})
afterEach(() => {
  // Forgets the calls to `close` and `reportAvailableCommands`, which outlive a single test.
  vi.clearAllMocks()
  Reflect.deleteProperty(globalThis, '__native')
})

interface CommandProps extends Omit<ZoneCommandOptions, 'zone'> {
  id: string
  /** In the zone of this name, in the innermost one, or anywhere. */
  zone?: string | true
  /**
   * What the handler returns. Left out, it is undefined, which counts as having handled the press.
   */
  answer?: unknown
}

function Command({ id, zone, answer, ...options }: CommandProps) {
  // Without a name this finds the innermost zone. A command that asked for no zone still looks one
  // up, but just for the text in `ran`.
  const found = useKeyboardZone(zone === true ? undefined : zone)
  const run = () => {
    ran.push(`${id} in ${found?.name ?? 'the page'}`)
    return answer
  }
  // The zone is passed on only when one was asked for; otherwise the command would be bound to
  // wherever it happens to be rendered.
  useZoneCommand(useCommandBus(), id, run, { ...options, ...(zone && { zone: found }) })
  return null
}

async function renderPage(children: ReactNode, overrides = {}) {
  const app = {
    // The overrides arrive as JSON text, in the form of a stored setting.
    getSettings: async () => [{ key: hotkeyOverridesKey, value: JSON.stringify(overrides) }],
  }
  const screen = await render(
    <QueryClientProvider client={createPageQueryClient()}>
      <BackendClientProvider value={fakeClient({ app })}>
        <HotkeysProvider>{children}</HotkeysProvider>
      </BackendClientProvider>
    </QueryClientProvider>,
  )
  return screen
}

test('a key that several commands share runs the one where the person is', async () => {
  await renderPage(
    <>
      <button type="button">Outside</button>
      <KeyboardZone name="dashboard">
        <Command id="dashboard-find" zone="dashboard" fallbackWhenNoZone />
        <button type="button">List</button>
        <KeyboardZone name="chat">
          {/* The same zone again: its commands belong to the outer one. */}
          <KeyboardZone name="chat">
            <Command id="chat-search" zone="chat" />
          </KeyboardZone>
          <p>A message</p>
          <input aria-label="Prompt" />
        </KeyboardZone>
      </KeyboardZone>
    </>,
  )
  // Outside lies in no zone, so the fallback lets `dashboard-find` run. At List only the dashboard
  // is around the person. At the message both commands match, and `chat-search` wins with depth 2
  // against 1. The message can't take the focus, so only the pointer press tells the manager where
  // the person is.
  for (const place of ['Outside', 'List', 'A message']) {
    await userEvent.click(page.getByText(place))
    await userEvent.keyboard('{Control>}f{/Control}')
  }
  expect(ran).toEqual(['dashboard-find in dashboard', 'dashboard-find in dashboard', 'chat-search in chat'])
})

test('letters stay in a text field, and a declined key goes on', async () => {
  await renderPage(
    <>
      <Command id="task-row-open" />
      <Command id="code-find" />
      <Command id="dashboard-find" answer={commandDeclined} />
      <input aria-label="Prompt" />
    </>,
  )
  // Nothing has the focus yet, so the letter runs its command; the same letter in the field below
  // is typed instead.
  await userEvent.keyboard('o')
  await userEvent.click(page.getByRole('textbox'))
  await userEvent.keyboard('o{Control>}f{/Control}')
  // Both find commands have depth 0, and the sort keeps such handlers in the order of the
  // bindings. `dashboard-find` is asked first and declines, so the same press goes on to
  // `code-find`.
  expect(ran).toEqual(['task-row-open in the page', 'dashboard-find in the page', 'code-find in the page'])
  await expect.element(page.getByRole('textbox')).toHaveValue('o')
})

// `@` and `€` are characters that people type with Option, so the field keeps them. `™` isn't
// among those, and with Option held it doesn't count as plain typing either, so the command runs.
test.each([
  { keyboard: 'a Spanish', key: '@', runs: false },
  { keyboard: 'a British', key: '€', runs: false },
  { keyboard: 'an American', key: '™', runs: true },
])('on a Mac with $keyboard keyboard, Option and 2 in a text field: a tab is shown: $runs', async ({ key, runs }) => {
  await render(<input aria-label="Prompt" />)
  const manager = createHotkeyManager({ isMac: true, isDesktop: true })
  manager.setDefinitions(HotkeyCatalog)
  manager.bus.on('switch-tab-2', () => {})
  const press = new KeyboardEvent('keydown', { key, code: 'Digit2', altKey: true, bubbles: true })
  // Dispatching gives the event its target, which the manager reads to find the text field. No
  // manager listens on the page here, so nothing runs until the call below.
  page.getByRole('textbox').element().dispatchEvent(press)
  const byKey = vi.fn<(command: string) => void>()
  manager.subscribeCommandKeys(byKey)
  expect(manager.handleKeyDown(press)).toBe(runs)
  // Listeners hear of a key only when its command ran: once for `™`, not at all for the other two.
  expect(byKey).toHaveBeenCalledTimes(Number(runs))
})

test('Escape reaches the topmost layer of the page, after what floats above it', async () => {
  const Layer = ({ name }: { name: string }) => {
    useLayerHandler(() => ran.push(name))
    return null
  }
  await renderPage(
    <>
      <Layer name="panel" />
      <Popover defaultOpen>
        <PopoverContent>Floats</PopoverContent>
      </Popover>
    </>,
  )
  await expect.element(page.getByText('Floats')).toBeVisible()
  await userEvent.keyboard('{Escape}')
  // The first Escape went to the popover, and the layer below heard nothing of it.
  expect(ran).toEqual([])
  await userEvent.keyboard('{Escape}')
  expect(ran).toEqual(['panel'])
})

test('a press of the close key that nobody handles closes the window, once', async () => {
  const screen = await renderPage(<Command id="close-tab" />)
  await userEvent.keyboard('{Control>}w{/Control}')
  expect(ran).toEqual(['close-tab in the page'])
  expect(close).not.toHaveBeenCalled()
  // Takes the handler of `close-tab` away, so that the next presses find nobody.
  await screen.unmount()

  await renderPage(<p>No tabs</p>)
  // An event made by hand has to be cancelable, or `preventDefault` would have no effect on it.
  const held = { key: 'w', code: 'KeyW', ctrlKey: true, bubbles: true, cancelable: true }
  // A repeat comes from a key that is still held, perhaps from closing the last tab, and must not
  // take the window along.
  document.body.dispatchEvent(new KeyboardEvent('keydown', { ...held, repeat: true }))
  expect(close).not.toHaveBeenCalled()
  document.body.dispatchEvent(new KeyboardEvent('keydown', held))
  expect(close).toHaveBeenCalledOnce()
})

test('the application hears which commands are there, when that has changed', async () => {
  const commands = (isOpen: boolean) => (
    <>
      <Command id="new-task" />
      <Command id="chat-search" enabled={isOpen} />
      <Command id="open-settings" enabled={isOpen} />
    </>
  )
  await renderPage(commands(false))
  // `chat-search` is left out in both renders, as it isn't among the reported commands.
  expect(reportAvailableCommands.mock.lastCall).toEqual([['new-task']])
  const calls = reportAvailableCommands.mock.calls.length
  await renderPage(commands(true))
  // The order is that of the list of reported commands, not that in which the components
  // registered.
  expect(reportAvailableCommands.mock.lastCall).toEqual([['open-settings', 'new-task']])
  // Shows that the last call came from the second render.
  expect(reportAvailableCommands.mock.calls.length).toBeGreaterThan(calls)
})

test('a label shows the person’s own keys', async () => {
  await renderPage(<ShortcutLabel shortcut="new-task">New task</ShortcutLabel>, { 'new-task': ['Alt+ArrowUp'] })
  // The text of the keycaps follows the label directly: the name of Alt, then the arrow's sign.
  await expect.element(page.getByText('New task')).toHaveTextContent('New taskAlt↑')
})
