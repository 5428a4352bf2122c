/*
 * Tests how text fields of the settings hold, commit and refuse what is typed. The first two tests
 * drive `useDraftField` alone through `NameField`, with a mocked commit; the others render
 * `SettingText` in a test window with a mocked back end. They look at two things together: what
 * reached the store, and what the field still shows.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { isPageNeeded } from '#ui/foundation/unsaved-work.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { SettingText, useDraftField } from './setting-text.tsx'

/**
 * The smallest field around the hook: it starts from the stored text 'shop', and what `commit`
 * returns tells the hook whether the text was taken.
 */
function NameField({ commit }: { commit: (text: string) => unknown }) {
  return <input aria-label="Name" {...useDraftField('shop', commit)} />
}

test('what was typed is committed when the page goes while the field has the focus, and only once', async () => {
  const commit = vi.fn<(text: string) => void>()
  const screen = await render(<NameField commit={commit} />)
  await screen.getByLabelText('Name').fill('Corner shop')
  // A reload would take it away without a word.
  expect(isPageNeeded()).toBe(true)
  // Replaces the field while it still has the focus, so no Enter and no step to another field
  // comes before it goes. The draft must be committed all the same, and the page is then free to
  // reload.
  await screen.rerender(<p>Another page</p>)
  await expect.poll(() => commit.mock.calls).toEqual([['Corner shop']])
  expect(isPageNeeded()).toBe(false)
})

test('a text that was not taken stays in its field, and goes once more when the person leaves it again', async () => {
  // Answering false means that the text was refused, without an error being thrown.
  const commit = vi.fn<(text: string) => Promise<boolean>>().mockResolvedValue(false)
  await render(<NameField commit={commit} />)
  const field = page.getByLabelText('Name')
  await field.fill('Corner shop')
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => commit.mock.calls.length).toBe(1)
  await expect.element(field).toHaveValue('Corner shop')
  // Leaving the field tries the refused text again, which takes the count from one to two.
  await userEvent.keyboard('{Tab}')
  await expect.poll(() => commit.mock.calls.length).toBe(2)
})

test('a setting that could not be stored stays as it was typed', async () => {
  const setSetting = vi
    .fn<(key: string, value: string) => Promise<void>>()
    .mockRejectedValue(new Error('No space left'))
  await openTestWindow({
    pages: { dashboard: () => <SettingText settingId="terminal.font-size" /> },
    client: { app: { getSettings: async () => [{ key: 'terminal.fontSize', value: '14' }], setSetting } },
  })
  const field = page.getByRole('spinbutton')
  // Waits for the stored 14 to arrive, so that typing starts from a loaded field.
  await expect.element(field).toHaveValue(14)
  await field.fill('18')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('status')).toHaveTextContent('Unable to save: No space left')
  await expect.element(field).toHaveValue(18)
})

// Both texts break a rule of their setting's own, so the message gives that rule's reason and not
// a general one.
test.each([
  {
    settingId: 'agents.model-endpoint',
    typed: 'localhost:11434/v1',
    reason: 'The address begins with http:// or https://.',
  },
  { settingId: 'tasks.branch-prefix', typed: 'my task', reason: 'Git doesn’t take branches that begin like this.' },
] as const)('$settingId says why it doesn’t take $typed, and keeps it', async ({ settingId, typed, reason }) => {
  await page.viewport(800, 600)
  const setSetting = vi.fn<(key: string, value: string) => Promise<void>>()
  await openTestWindow({
    pages: { dashboard: () => <SettingText settingId={settingId} /> },
    client: { app: { setSetting } },
  })
  await page.getByRole('textbox').fill(typed)
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('status')).toHaveTextContent(`Unable to save: ${reason}`)
  // The refusal comes before the back end is asked, yet the field keeps the text so that it can be
  // corrected.
  expect(setSetting).not.toHaveBeenCalled()
  await expect.element(page.getByRole('textbox')).toHaveValue(typed)
  // The description stays readable beside a long reason.
  const row = document.querySelector('[data-slot="setting-field"]')!
  // Measures the layout: at this window width, the description's column must keep more than a
  // third of the row however long the reason is.
  expect(row.firstElementChild!.clientWidth).toBeGreaterThan(row.clientWidth / 3)
})

// Neither kind of bad number may reach the store, either as a write or as a clearing of the key.
test('a number that is out of range, or half typed, is not saved, and the field says which ones are', async () => {
  const clearSetting = vi.fn<(key: string) => Promise<void>>().mockResolvedValue(undefined)
  const setSetting = vi.fn<(key: string, value: string) => Promise<void>>().mockResolvedValue(undefined)
  await openTestWindow({
    pages: {
      dashboard: () => (
        <>
          <SettingText settingId="terminal.font-size" />
          <SettingText settingId="terminal.line-height" placeholder="1.2" />
        </>
      ),
    },
    client: { app: { getSettings: async () => [{ key: 'terminal.fontSize', value: '14' }], setSetting, clearSetting } },
  })
  const field = page.getByRole('spinbutton').first()
  await expect.element(field).toHaveValue(14)
  // 99 is a number outside 8 to 32, so it stays in the field to be corrected. "1e" is no number at
  // all, and the field goes back to the stored 14, not to the 99 from the round before.
  for (const { typed, left } of [
    { typed: '99', left: 99 },
    { typed: '1e', left: 14 },
  ]) {
    // Selects what the field holds, so that the next text replaces it instead of being added to
    // it.
    await userEvent.tripleClick(field)
    await userEvent.keyboard(`${typed}{Enter}`)
    await expect
      .element(page.getByRole('status').first())
      .toHaveTextContent('Unable to save: Enter a number from 8 to 32.')
    await expect.element(field).toHaveValue(left)
  }

  const unset = page.getByPlaceholder('1.2')
  await unset.click()
  // A number input reports an empty value for "1e", so here the draft looks the same as the unset
  // value. `badInput` tells them apart, and it turns false once the half-typed text is gone from
  // the field.
  await userEvent.keyboard('1e{Tab}')
  await expect.poll(() => (unset.element() as HTMLInputElement).validity.badInput).toBe(false)
  // Covers all the attempts above at once: no number was stored, and the empty-looking "1e" was
  // not taken as a wish to clear the setting.
  expect([setSetting, clearSetting].flatMap((each) => each.mock.calls)).toEqual([])
})
