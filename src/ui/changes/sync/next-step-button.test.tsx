/*
 * Checks which button appears for a rebase with two conflicting files, depending on which file is
 * shown and whether its edits are saved. Three copies of the button share one worktree and one
 * stubbed git status, and their callbacks write to a common list that the test reads at the end.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { StatusAnswer } from '#common/git/status.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { NextStepButton } from './next-step-button.tsx'

const worktree = { resourceId: 'w', worktreeId: 'w', repoId: 'r', repoName: 'shop', path: '/shop', branch: 'topic' }

const status: Partial<StatusAnswer> = {
  staged: [],
  unstaged: [],
  untracked: [],
  untrackedFolders: [],
  conflicted: [
    { path: 'cart.js', kind: 'both-modified' },
    { path: 'price.js', kind: 'both-modified' },
  ],
  operation: 'rebase',
  detached: true,
  head: 'a',
}

// The elsewhere section shows no conflicting file, so its button leads to the first conflict,
// cart.js. The there section shows price.js and marks that one, although cart.js comes before it
// in the status.
test('beside a conflicting file, the next step marks it as resolved, once what was edited is saved', async () => {
  const asked: string[] = []
  const Steps = () =>
    [
      { name: 'elsewhere', shownPaths: ['other.js'], isSaved: true },
      { name: 'there', shownPaths: ['price.js'], isSaved: true },
      { name: 'edited', shownPaths: ['price.js'], isSaved: false },
    ].map(({ name, shownPaths, isSaved }) => (
      <section key={name} aria-label={name}>
        <NextStepButton
          taskId={null}
          worktree={worktree}
          shownPaths={shownPaths}
          onResolve={(path) => asked.push(`show ${path}`)}
          onMarkResolved={isSaved ? (path) => asked.push(`resolved ${path}`) : null}
        />
      </section>
    ))
  await openTestWindow({
    pages: { dashboard: Steps },
    client: {
      git: {
        status: async () => status as StatusAnswer,
        declareInterest: async () => {},
      },
      sync: {
        detect: async () => ({ target: null, head: 'a', ahead: 0, behind: 0, conflicts: false, files: [], diff: null }),
      },
    },
  })
  await page.getByRole('region', { name: 'elsewhere' }).getByRole('button', { name: 'Review conflicts' }).click()
  await page.getByRole('region', { name: 'there' }).getByRole('button', { name: 'Mark resolved' }).click()
  expect(asked).toEqual(['show cart.js', 'resolved price.js'])
  // A null onMarkResolved leaves the section without a button, not with a disabled one. This reads
  // the page at once without waiting, so it has to follow the clicks, which wait for the other
  // sections' buttons to be drawn.
  expect(page.getByRole('region', { name: 'edited' }).getByRole('button').elements()).toEqual([])
})
