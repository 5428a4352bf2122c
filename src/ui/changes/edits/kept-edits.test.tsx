/*
 * Covers kept edits in memory, then their way through the drafts table: rows stored as if by an
 * earlier page are taken over, offered in a toast and discarded. Comments share that table, so
 * they show that discarding an edit leaves other work alone.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page } from 'vitest/browser'
import { commentHomes, keepWrittenComments } from '#ui/changes/review/comments/comment-homes.ts'
import { commentTexts } from '#ui/changes/review/comments/comment-texts.ts'
import { createDraftsTable } from '#ui/foundation/drafts/drafts-database.ts'
import { isPageNeeded } from '#ui/foundation/unsaved-work.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { createKeptEdits, keptEditsOf } from './kept-edits.ts'

test('what was typed into a file stays when the person types into it anew before they take it up again', () => {
  const kept = createKeptEdits(() => {})
  const [first, second] = ['first', 'second'].map((text) => ({ path: 'a.ts', text, baseHash: '' }))
  for (const edit of [first!, second!, second!]) kept.keep(edit)
  expect([kept.take('a.ts'), kept.take('a.ts'), kept.take('a.ts')]).toMatchObject([second, first, undefined])
})

test('what an earlier page has left of a worktree that is gone can be let go, and never holds a page', async () => {
  const table = createDraftsTable<{ key: string; work: unknown }>('unfinished')
  const stored = async () => JSON.stringify(await table.getAll())
  // What other tests have left would be offered as well.
  for (const { key } of await table.getAll()) await table.put(key, undefined)
  const edit = { path: 'cart.ts', text: 'Half an edit', baseHash: '' }
  const texts = [['draft:gone', { text: 'Half a comment', initial: '' }]]
  // The work has the shape that `readAll` gives: pairs of a worktree path and its edits.
  await table.put('edits:gone', { key: 'edits:gone', work: [['/gone', [edit]]] })
  await table.put('comments:gone', { key: 'comments:gone', work: { texts, drafts: [] } })
  await openTestWindow({ pages: { dashboard: () => null } })
  // The first call in a page registers `takeOver`, so the rows are put into the table before it.
  const kept = keptEditsOf('/gone')
  keepWrittenComments()
  onTestFinished(() => commentHomes.discardDraft('gone'))

  await expect.poll(() => commentTexts.read('draft:gone')).toBe('Half a comment')
  // `takeOver` adds `isCarried` and `isLeft` to the edit, hence a match on the stored fields only.
  await expect.poll(() => kept.list()).toMatchObject([edit])
  await expect.poll(isPageNeeded).toBe(false)
  await page.getByRole('button', { name: 'Discard edit' }).click()
  await expect.element(page.getByText('Your edit is discarded')).toBeVisible()
  // `discardKeptEdit` takes the edit out before it shows its toast, so the list needs no polling
  // here.
  expect(kept.list()).toEqual([])
  await expect.poll(stored).not.toContain('Half an edit')
  expect(await stored()).toContain('Half a comment')
})
