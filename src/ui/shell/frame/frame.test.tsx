/*
 * Runs the window frame in a real browser and checks what a person would notice: what is visible,
 * where the focus lies and where typed keys end up. Most tests open a window through
 * openTestWindow with just the pages, top bar slots, hosts and flows that they need. Tests of
 * commands take the hotkey manager out of a rendering page and run commands by id, without
 * pressing their keys. The tests that resize the viewport end by setting it to 1000 by 700.
 */
import { lazy, useRef, type ComponentType } from 'react'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { AppMenuItem } from '#contract/desktop-channels/app-menu.ts'
import { useHotkeyManager } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import type { HotkeyManager } from '#ui/components/primitives/hotkeys/hotkey-manager.ts'
import { useAssistantPanel } from '#ui/foundation/assistant-panel.ts'
import { openLauncher, readLauncherState } from '#ui/foundation/launcher/launcher-state.ts'
import accountCommands from '#ui/shell/commands/account-commands.host.tsx'
import appCommands from '#ui/shell/commands/app-commands.host.tsx'
import feedback, { requestFeedback } from '#ui/shell/commands/feedback.host.tsx'
import goToCommands from '#ui/shell/commands/go-to-commands.host.tsx'
import { PaletteSheet } from '#ui/shell/commands/palette-sheet.tsx'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import type { FlowProps } from './flows.ts'
import appMenu from './top-bar/app-menu.top-bar.tsx'
import home from './top-bar/home.top-bar.tsx'
import newTask from './top-bar/new-task.top-bar.tsx'
import settings from './top-bar/settings.top-bar.tsx'
import { useSlideOnMove } from './top-bar/use-slide-on-move.ts'

/**
 * Without exact, a name would also match as part of a longer one and regardless of case.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })

test('a narrowing bar sheds labels and controls, and hands the focus on', async () => {
  await page.viewport(1600, 600)
  const extra = { side: 'end', order: 10, shedAt: 2, Component: () => <button>Extra</button> } as const
  await openTestWindow({ pages: { launcher: () => null }, topBar: [appMenu, home, extra, newTask, settings] })
  // The control that is about to be shed gets the focus first, so that shedding it forces the
  // focus to move.
  await button('Extra').click()
  const width = () => button('New task').element().getBoundingClientRect().width
  expect(width()).toBeGreaterThan(60)
  // This window has neither a native menu nor a settings page, and both controls are expected to
  // stay away. query() gives null for a missing element, where element() would throw.
  expect([button('Application menu').query(), button('Settings').query()]).toEqual([null, null])

  await page.viewport(480, 600)
  await expect.element(page.getByText('Extra')).not.toBeVisible()
  await expect.element(page.getByRole('link', { name: 'Orvane' })).toHaveFocus()
  // The button was wider than 60 pixels with its label; 28 is what remains once the label is gone.
  expect(width()).toBe(28)
  await page.viewport(1000, 700)
})

test('in a narrowing window controls are at their places at once, and none of them makes it scroll', async () => {
  await page.viewport(1000, 600)
  // At 900 pixels this is wider than the 800 that the window shrinks to, so the bar cannot keep
  // everything.
  const wide = { side: 'end', order: 10, Component: () => <p style={{ width: 900 }} /> } as const
  await openTestWindow({ pages: { launcher: () => null }, topBar: [wide, newTask] })
  const glides: string[] = []
  // Notes the translate of the button's parent whenever its style changes. A glide would set it,
  // so an empty list means that the control went straight to its place.
  const observer = new MutationObserver(([change]) => glides.push((change!.target as HTMLElement).style.translate))
  observer.observe(button('New task').element().parentElement!, { attributeFilter: ['style'] })
  await page.viewport(800, 600)
  // Waiting for stage 2 shows that the bar has reacted to the new width; before that, an empty
  // list would prove nothing.
  await expect.poll(() => document.querySelector('header')!.dataset.shedStage).toBe('2')
  expect(glides).toEqual([])
  // A scroll width equal to the viewport's 800 means that nothing sticks out sideways.
  expect(document.documentElement.scrollWidth).toBe(800)
  await page.viewport(1000, 700)
})

test('what is drawn again on its way glides no further', async () => {
  function Control({ left }: { left: number }) {
    const control = useRef<HTMLParagraphElement>(null)
    useSlideOnMove(control)
    return (
      <p ref={control} style={{ marginLeft: left }}>
        <style>{'p { transition: translate 9s }'}</style>
        Control
      </p>
    )
  }
  const { rerender } = await render(<Control left={0} />)
  const control = page.getByText('Control').element() as HTMLElement
  await rerender(<Control left={100} />)
  // The layout has already put the control 100 pixels further right, and -100px draws it where it
  // was, as the start of the glide.
  expect(control.style.translate).toBe('-100px')
  // The transition lasts 9 seconds, so it is still running when the next render comes.
  await expect.poll(() => control.getAnimations()).toHaveLength(1)
  await rerender(<Control left={100} />)
  // The margin is the same as before, yet the render has to drop the offset rather than let the
  // glide go on.
  expect(control.style.translate).toBe('')
})

test('the application menu answers a choice once the focus is back', async () => {
  const items: AppMenuItem[] = [
    { type: 'item', id: 'undo', label: 'Undo', enabled: false },
    { type: 'separator' },
    { type: 'item', id: 'paste', label: 'Paste', enabled: true, combo: 'Mod+V' },
  ]
  // Each answer is a pair of the chosen id and the element that had the focus at that moment, so
  // 'input' proves that the focus was back before the answer was given.
  const answers: unknown[] = []
  const window = {
    popupAppMenu: async () => [{ type: 'submenu', id: 'edit', label: 'Edit', enabled: true, items } as const],
    chooseAppMenuItem: async (id: string | null) => void answers.push([id, document.activeElement?.localName]),
  }
  await openTestWindow({ pages: { dashboard: () => <input /> }, topBar: [appMenu], native: { window } })
  await page.getByRole('textbox').click()
  await button('Application menu').click()
  await page.getByRole('menuitem', { name: 'Edit' }).click()
  await expect.element(page.getByRole('menuitem', { name: 'Undo' })).toBeDisabled()
  await page.getByRole('menuitem', { name: 'Paste' }).click()
  await expect.poll(() => answers).toEqual([['paste', 'input']])
  // Closing the menu without a choice has to be answered too, with null in place of an id.
  await button('Application menu').click()
  await expect.element(page.getByRole('menu')).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect.poll(() => answers[1]).toEqual([null, 'input'])
})

test('commands exist only with their flows, and the settings are left for the place before them', async () => {
  let manager!: HotkeyManager
  // Hands the manager from the render to the test. It returns undefined, for which React draws
  // nothing.
  const hold = (found: HotkeyManager | null) => void (manager = found!)
  const Task = () => <p>Task{hold(useHotkeyManager())}</p>
  const { router } = await openTestWindow({
    address: '/task-detail/one?session=s',
    pages: { 'task-detail': Task, 'settings-voice': () => 'Voice', 'settings-profiles': () => 'Profiles' },
    topBar: [settings],
    hosts: [appCommands, goToCommands, accountCommands, feedback],
    flows: {
      feedback: ({ initialType }) => <input aria-label="Type" defaultValue={initialType} />,
      'go-to-palette': ({ mode, onClose }) => (
        <PaletteSheet open listFirst title={mode} onOpenChange={onClose}>
          <input />
          <div role="listbox" tabIndex={-1} />
        </PaletteSheet>
      ),
    },
  })
  await expect.element(page.getByText('Task')).toBeVisible()
  const absent = ['open-file', 'toggle-ask-orvane', 'clean-up-worktrees', 'new-task', 'sign-in', 'sign-out']
  // Only the feedback and go-to-palette flows are given, so of all these commands go-to-file alone
  // may be left by the filter.
  expect([...absent, 'go-to-file'].filter((command) => manager.isEligible(command))).toEqual(['go-to-file'])

  await button('Settings').click()
  await expect.element(button('Settings')).toHaveAttribute('aria-pressed', 'true')
  manager.executeById('open-profiles-settings')
  await expect.element(page.getByText('Profiles')).toBeVisible()
  // Run inside the settings, the same command leaves them. It has to skip the settings pages
  // opened in between and restore the task's address with its query.
  manager.executeById('open-settings')
  await expect.poll(() => router.state.resolvedLocation?.href).toBe('/task-detail/one?session=s')

  // Nothing closes the form between the two requests, so the second must show its own type
  // although the first is still open.
  for (const type of ['bug', 'idea']) {
    requestFeedback(type)
    await expect.element(page.getByLabelText('Type')).toHaveValue(type)
  }
  manager.executeById('go-to-task')
  await expect.element(page.getByRole('listbox')).toHaveFocus()
  // The dialog's title is its mode. Asking for files while the palette is open for tasks is
  // expected to leave it at tasks.
  manager.executeById('go-to-file')
  await expect.element(page.getByRole('dialog', { name: 'tasks' })).toBeVisible()
})

test('settings and the assistant are never left under the launcher when they are asked for', async () => {
  let manager!: HotkeyManager
  const hold = (found: HotkeyManager | null) => void (manager = found!)
  await openTestWindow({
    pages: { dashboard: () => <p>Tasks{hold(useHotkeyManager())}</p>, 'settings-voice': () => 'Voice' },
    hosts: [appCommands],
    flows: { assistant: () => useAssistantPanel().open && <p>Assistant</p> },
  })
  await expect.element(page.getByText('Tasks')).toBeVisible()
  for (const [command, shown] of [
    ['open-settings', 'Voice'],
    ['toggle-ask-orvane', 'Assistant'],
  ] as const) {
    // The second time, it is open already.
    for (const _time of [1, 2]) {
      // With the launcher on top, even the toggle command has to bring the assistant into view
      // rather than close it, so the second round expects the same text as the first.
      openLauncher()
      manager.executeById(command)
      await expect.element(page.getByText(shown)).toBeVisible()
      expect(readLauncherState().launcherOpen).toBe(false)
    }
  }
})

test('what is typed while the palette loads goes there, and not into the page', async () => {
  // Settled by hand further down, so the palette stays on its way while the keys are typed.
  const loading = Promise.withResolvers<{ default: ComponentType<FlowProps['go-to-palette']> }>()
  let manager!: HotkeyManager
  const hold = (found: HotkeyManager | null) => void (manager = found!)
  const Task = () => (
    <label>
      Prompt <input />
      {hold(useHotkeyManager())}
    </label>
  )
  await openTestWindow({
    address: '/task-detail/one',
    pages: { 'task-detail': Task },
    hosts: [goToCommands],
    flows: { 'go-to-palette': lazy(() => loading.promise) },
  })
  await page.getByLabelText('Prompt').click()
  manager.executeById('go-to-task')
  // dispatchEvent gives false once a listener has prevented the event. Polling with F1 therefore
  // waits until keys are being caught, without adding a letter to what is typed.
  await expect.poll(() => dispatchEvent(new KeyboardEvent('keydown', { key: 'F1', cancelable: true }))).toBe(false)
  // Backspace takes the second t off again, so boat is what the palette must receive; Enter adds
  // nothing to it.
  await userEvent.keyboard('boatt{Backspace}{Enter}')
  loading.resolve({ default: ({ typed }) => <p>Looks for {typed}</p> })
  await expect.element(page.getByText('Looks for boat')).toBeVisible()
  await userEvent.keyboard('x')
  // The value is x alone: typing reaches the page again, and none of the earlier keys had leaked
  // into it.
  await expect.element(page.getByLabelText('Prompt')).toHaveValue('x')
})

test('a page that crashes leaves the top bar, and a way home', async () => {
  // React reports caught errors to the console; the crashes here are intended and would only
  // clutter the output.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const Broken = () => {
    throw new Error('broken')
  }
  await openTestWindow({
    address: '/task-detail/one',
    pages: { 'task-detail': Broken, dashboard: Broken },
    topBar: [home],
  })
  // The dashboard crashes as well, so its own fallback takes over. Being home already, that one
  // must offer the reload but no button home.
  await button('Go to the dashboard').click()
  await expect.element(button('Go to the dashboard')).not.toBeInTheDocument()
  await expect.element(button('Reload')).toBeVisible()
  await expect.element(page.getByRole('link', { name: 'Orvane' })).toBeVisible()
})
