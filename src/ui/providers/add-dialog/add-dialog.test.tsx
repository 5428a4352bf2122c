/*
 * Browser tests for the parts the add dialog is built from: what Escape does, the change to a
 * phone's layout, the resizable preview and the search for typed issue keys. Each test mounts a
 * small page of its own in a test window and works it mostly by role and label. State that a part
 * expects from its parent is kept in that page, and spies record what reaches the outside.
 */
import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { Dialog, DialogContent, DialogTitle } from '#ui/components/primitives/dialog/dialog.tsx'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { AddDialogKindScreen, AddDialogScreen } from './dialog-screen.tsx'
import { AddDialogSplit } from './dialog-split.tsx'
import { PhoneKindsContext } from './phone-kinds.ts'
import { AddDialogSearchInput } from './search-input.tsx'
import { TypedIssues } from './typed-issues.tsx'

test('Escape empties the search first, then leads back, and closes the dialog last', async () => {
  const close = vi.fn<() => void>()
  function Page() {
    const [search, setSearch] = useState('')
    // Starts one level deep, so the second Escape has somewhere to go back to. Once this is false
    // there is no onBack, and the next Escape is left to the dialog.
    const [isDeep, setDeep] = useState(true)
    return (
      <Dialog open onOpenChange={close}>
        <DialogContent aria-describedby={undefined}>
          <DialogTitle>Add</DialogTitle>
          <AddDialogScreen label="Notes" onBack={isDeep ? () => setDeep(false) : undefined}>
            <AddDialogSearchInput autoFocus value={search} onChange={setSearch} placeholder="Find a note" />
          </AddDialogScreen>
        </DialogContent>
      </Dialog>
    )
  }
  await openTestWindow({ pages: { dashboard: Page } })
  const field = page.getByRole('searchbox', { name: 'Find a note' })
  await userEvent.type(field, 'rules')
  await userEvent.keyboard('{Escape}')
  await expect.element(field).toHaveValue('')
  // The first Escape may only clear the field, so the way back must still be there.
  await expect.element(page.getByRole('button', { name: 'Back' })).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('button', { name: 'Back' })).not.toBeInTheDocument()
  // Checked after the Back button has gone, when the second press has surely taken effect. Checked
  // sooner, it could pass before a wrong close came.
  expect(close).not.toHaveBeenCalled()
  await userEvent.keyboard('{Escape}')
  expect(close).toHaveBeenCalledOnce()
})

test('what is being written stays when the window becomes as narrow as a phone, and so does the focus', async () => {
  // The page puts its state setter here when it renders, so the test can switch the layout without
  // resizing the window.
  let narrow = (_: boolean) => {}
  function Page() {
    const [isPhone, setPhone] = useState(false)
    narrow = setPhone
    // The textarea is uncontrolled, so its text lives in the DOM element alone. If the two layouts
    // made React mount it anew, both the text and the focus would be lost.
    return (
      <PhoneKindsContext value={isPhone ? { kindLabel: 'Notes', onBackToKinds: () => setPhone(false) } : null}>
        <AddDialogKindScreen>
          <textarea aria-label="Note" />
        </AddDialogKindScreen>
      </PhoneKindsContext>
    )
  }
  await openTestWindow({ pages: { dashboard: Page } })
  const note = page.getByRole('textbox', { name: 'Note' })
  await userEvent.type(note, 'Half a note')
  narrow(true)
  await expect.element(page.getByRole('region', { name: 'Notes' })).toBeVisible()
  await expect.element(note).toHaveValue('Half a note')
  await expect.element(note).toHaveFocus()
  // This button's callback sets the context back to null, so the change to the wide layout is
  // tested as well.
  await page.getByRole('button', { name: 'All kinds' }).click()
  await expect.element(note).toHaveValue('Half a note')
})

test('the preview takes at most half of the dialog, and a double click gives it its first size back', async () => {
  await page.viewport(1000, 600)
  const Page = () => (
    <div style={{ display: 'flex', width: 800, height: 300 }}>
      <AddDialogSplit panelId="notes" list={<p>List</p>} preview={<p>Preview</p>} />
    </div>
  )
  await openTestWindow({ pages: { dashboard: Page } })
  await expect.element(page.getByText('Preview')).toBeVisible()
  // A share of the frame's fixed 800 pixels: a preview 256 pixels wide gives 0.32.
  const share = () => document.querySelector('#notes-preview')!.getBoundingClientRect().width / 800
  // One digit of precision accepts a difference below 0.05, so roughly 0.27 to 0.37 passes. It is
  // polled because the layout may need a moment to settle.
  await vi.waitFor(() => expect(share()).toBeCloseTo(0.32, 1))
  const separator = page.getByRole('separator', { name: 'Resize panels' })
  separator.element().focus()
  // The preview is on the right, so moving the separator left widens it. Twelve presses are meant
  // to run into the limit, and the two bounds below show that it came close to half and went no
  // further.
  for (let press = 0; press < 12; press++) await userEvent.keyboard('{ArrowLeft}')
  expect(share()).toBeGreaterThan(0.45)
  expect(share()).toBeLessThanOrEqual(0.5)
  await separator.dblClick()
  await vi.waitFor(() => expect(share()).toBeCloseTo(0.32, 1))
})

test('a typed key finds its issue in the connected trackers, or says that none has it', async () => {
  await page.viewport(1000, 600)
  const onPick = vi.fn<(match: unknown) => void>()
  const issue = { identifier: 'CART-7', title: 'Totals are wrong', url: 'https://shop.atlassian.net/browse/CART-7' }
  // Knows the key in capitals only, while the test types it in small letters, so a match also
  // proves that the key is converted before the lookup.
  const getIssue = vi.fn<(lookup: { identifier: string }) => Promise<unknown>>(async ({ identifier }) =>
    identifier === 'CART-7' ? issue : null,
  )
  function Page() {
    const [text, setText] = useState('')
    return (
      <>
        <input aria-label="Issue" value={text} onChange={(event) => setText(event.currentTarget.value)} />
        <TypedIssues text={text} onPick={onPick} />
      </>
    )
  }
  // One tracker is connected and the other isn't, so that a lookup in the wrong one would show up
  // in the count of calls.
  const providers = [
    { id: 'jira', name: 'Jira', connected: true, connections: [] },
    { id: 'linear', name: 'Linear', connected: false, connections: [] },
  ]
  // The client has just the two provider calls used here, hence the cast.
  await openTestWindow({
    pages: { dashboard: Page },
    client: { provider: { listProviders: async () => providers, getIssue } as never },
  })
  const field = page.getByRole('textbox', { name: 'Issue' })
  await userEvent.type(field, 'cart-7')
  await page.getByRole('button', { name: 'CART-7 Totals are wrong' }).click()
  expect(onPick).toHaveBeenCalledWith({ providerId: 'jira', issue })
  // One call for six typed characters: the unfinished text before the last digit must not start a
  // lookup.
  expect(getIssue).toHaveBeenCalledOnce()
  // The field now holds cart-70, for which getIssue answers null. The message gives the key as it
  // was typed, not in capitals.
  await userEvent.type(field, '0')
  await expect.element(page.getByText('No connected tracker has an issue cart-70.')).toBeVisible()
})
