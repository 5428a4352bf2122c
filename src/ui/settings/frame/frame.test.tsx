import { useNavigate, useSearch } from '@tanstack/react-router'
import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { settingsSearch } from '../search/search-store.ts'
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { useWindowAttended } from '#ui/foundation/page-attention.ts'
import { toPlace } from '#ui/foundation/routes/to-place.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { SettingSwitch } from '#ui/components/settings/setting-controls.tsx'
import WindowSettings from './settings-overlay.flow.tsx'
import { SettingsLayout } from './settings-layout.tsx'
import { Subpage } from '#ui/components/settings/subpage.tsx'
import { useSettingsSections } from '#ui/shell/hooks/use-settings-sections.ts'

/**
 * The text lives in this component's own state, so finding it again after the overlay closes shows
 * that the page beneath stayed mounted. `data-seen` exposes whether the window counts as attended
 * for that page.
 */
function Task() {
  const [text, setText] = useState('')
  const isSeen = useWindowAttended()
  return <input aria-label="Prompt" data-seen={isSeen} value={text} onChange={(event) => setText(event.target.value)} />
}

/**
 * Renders one switch and no other setting, which the last test relies on: a link to the custom
 * folder picker finds no row here.
 */
function GeneralPage() {
  const section = useSettingsSections()
  return (
    <SettingsSection {...section('windows')}>
      <SettingSwitch settingId="general.restore-windows" />
    </SettingsSection>
  )
}

/**
 * Shared by the tests of this file. Each answer is queued just before the click that uses it:
 * false for a save that is refused, true for one that went through.
 */
const save = vi.fn<() => Promise<boolean>>()

/**
 * The `view` in the address decides between the list and the editor. The editor counts as dirty
 * while its title differs from 'Plan', and an empty title passes null for `save`, which stands for
 * edits that can't be saved as they are.
 */
function ActionsPage() {
  const { view }: { view?: string } = useSearch({ strict: false })
  const navigate = useNavigate()
  const [title, setTitle] = useState('Plan')
  if (view !== 'editor') return <p>All actions</p>
  return (
    <Subpage
      title="Edit “Plan”"
      dirty={title !== 'Plan'}
      save={title ? save : null}
      ancestors={[{ label: 'Back', onSelect: () => void navigate({ to: '/settings/actions' as string }) }]}
    >
      <input aria-label="Title" value={title} onChange={(event) => setTitle(event.target.value)} />
    </Subpage>
  )
}

/**
 * The `setSetting` argument replaces the back end's write, so a test can make it fail; by default
 * it succeeds and does nothing.
 */
const openSettings = async (setSetting = async () => {}) => {
  await page.viewport(1100, 800)
  const opened = await openTestWindow({
    address: '/task-detail/one',
    pages: {
      'task-detail': Task,
      settings: SettingsLayout,
      'settings-general': GeneralPage,
      'settings-actions': ActionsPage,
    },
    sections: {
      './settings-general.sections.ts': {
        default: { sections: [{ id: 'windows', titleKey: 'settings.section.windows' }] },
      },
      './settings-actions.sections.ts': {
        default: { sections: [{ id: 'editor', titleKey: 'settings.actions.allTitle', view: 'editor' }] },
      },
    },
    flows: { 'settings-overlay': WindowSettings },
    client: { app: { setSetting }, agent: { listAdapters: async () => [] } },
  })
  // Typed before any settings address is opened, so that a test can later check that the task's
  // text outlived the visit.
  await opened.screen.getByLabelText('Prompt').fill('Half a prompt')
  return opened
}

test('a subpage with edits is left only when the person agrees, whichever way they go', async () => {
  const { router, screen } = await openSettings()
  void toPlace(router, 'settings', { to: '/settings/actions', search: { view: 'editor' } })
  await expect.element(screen.getByRole('heading', { name: 'Actions, Edit “Plan”' })).toBeVisible()
  // Nobody sees what happens on the page beneath.
  const seen = () => document.querySelector('[data-seen]')!.getAttribute('data-seen')
  // The overlay covers the task, so its page must not count as seen although it is still in the
  // document.
  expect(seen()).toBe('false')
  await screen.getByLabelText('Title').fill('Plan more')
  const ask = screen.getByRole('alertdialog')
  const stay = () => ask.getByRole('button', { name: 'Keep editing' }).click()

  // Four ways out are tried in turn: a link in the navigation, the Back button, a navigation from
  // code, and Escape. Each must raise the same question, and "Keep editing" must leave the typed
  // title alone.
  await screen.getByRole('link', { name: 'General' }).click()
  await stay()
  await screen.getByRole('button', { name: 'Back' }).click()
  await stay()
  // Not awaited, because the question has to be answered before this navigation can settle.
  void router.navigate({ to: '/dashboard' })
  await stay()
  await userEvent.keyboard('{Escape}')
  await stay()
  await expect.element(screen.getByLabelText('Title')).toHaveValue('Plan more')

  // What can't be saved as it is may only be left or gone on with.
  await screen.getByLabelText('Title').fill('')
  // With the title empty, `save` is null: the question comes without a Save button, and the focus
  // goes to "Keep editing".
  await screen.getByRole('button', { name: 'Back' }).click()
  await expect.element(ask.getByRole('button', { name: 'Keep editing' })).toHaveFocus()
  expect(ask.getByRole('button', { name: 'Save' }).query()).toBeNull()
  await stay()
  await screen.getByLabelText('Title').fill('Plan more')

  // A save that answers false keeps the question open with a message, so the second click on Save
  // lands in the same dialog. Once it answers true, the pending way back is taken and the list
  // appears.
  save.mockResolvedValueOnce(false)
  await screen.getByRole('button', { name: 'Back' }).click()
  await ask.getByRole('button', { name: 'Save' }).click()
  await expect.element(ask.getByText('something is missing')).toBeVisible()
  save.mockResolvedValueOnce(true)
  await ask.getByRole('button', { name: 'Save' }).click()
  await expect.element(screen.getByText('All actions')).toBeVisible()

  // The list has no edits to guard, so Escape now closes the overlay without a question and the
  // address is the task's again.
  await userEvent.keyboard('{Escape}')
  await expect.element(screen.getByLabelText('Prompt')).toHaveValue('Half a prompt')
  await expect.poll(seen).toBe('true')
  expect(router.state.location.pathname).toBe('/task-detail/one')
})

// Every write is rejected here, so the key press on the focused switch has to end in a visible
// message, with the switch still checked.
test('a link lands on its setting, which shows when a change could not be saved', async () => {
  const { router, screen } = await openSettings(() => Promise.reject(new Error('The disk is full')))
  void toPlace(router, 'settings', {
    to: '/settings/general',
    hash: 'setting-general.restore-windows',
    state: { locateAnchor: 'setting-general.restore-windows' },
  })
  const control = screen.getByRole('switch', { name: 'Reopen windows at launch' })
  // The space below goes to whatever has the focus, so the link must have brought it to the switch
  // first.
  await expect.element(control).toHaveFocus()
  await userEvent.keyboard(' ')
  await expect.element(screen.getByText('Unable to save: The disk is full')).toBeVisible()
  await expect.element(control).toBeChecked()
})

test('a setting that its page does not show now is looked for instead', async () => {
  const { router, screen } = await openSettings()
  void toPlace(router, 'settings', { to: '/settings/general', hash: 'setting-general.custom-folder-picker' })
  const search = screen.getByRole('combobox', { name: 'Search settings' })
  // The search receives the setting's id, which is the hash without its "setting-" prefix.
  await expect.element(search).toHaveValue('general.custom-folder-picker')
  await expect.element(screen.getByRole('option', { name: /own folder picker/ })).toBeVisible()
  // The search text is kept in an imported store outside the window, so it would otherwise outlast
  // this test.
  settingsSearch.clearSearch()
})
