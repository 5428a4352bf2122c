/*
 * Checks in a browser where the focus goes when the focused issue chip of a commit disappears. A
 * small page holds the links in its state and drops them on a key press.
 */
import { useState } from 'react'
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { CommitRow } from './commit-row.tsx'

const issue = {
  providerId: 'jira' as const,
  connectionId: '3',
  instanceUrl: 'https://jira.test',
  label: 'AB-1',
  url: 'https://jira.test/browse/AB-1',
}
const commit = { hash: 'a1', message: 'AB-1 Wheels', author: 'Ada', committedAt: '2026-01-01T00:00:00Z' }

test('the keyboard stays at a commit whose issues are looked up anew', async () => {
  function Commits() {
    const [links, setLinks] = useState([issue])
    return (
      <ul onKeyDown={({ key }) => key === 'x' && setLinks([])}>
        <CommitRow commit={commit} links={links} renderRow={(content) => <button type="button">{content}</button>} />
      </ul>
    )
  }
  await openTestWindow({ pages: { dashboard: Commits }, client: {} })
  const chip = page.getByRole('button', { name: 'Open issue AB-1' })
  await expect.element(chip).toBeVisible()
  chip.element().focus()
  // The key press bubbles from the chip to the list, which empties the links. With the chip gone,
  // the row's own button has to hold the focus.
  await userEvent.keyboard('x')
  await expect.element(page.getByRole('button', { name: /AB-1 Wheels/ })).toHaveFocus()
})
