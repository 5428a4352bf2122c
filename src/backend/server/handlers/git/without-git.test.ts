/*
 * Checks that requests are refused with `GIT_NOT_FOUND` when the search for git fails, rather than
 * answered with empty results.
 */
import { expect, test, vi } from 'vitest'
import { UnableToFindGitError } from '#backend/git/process/errors.ts'
import { openGitPage, outcomeOf } from './testing/git-page.ts'

// The machine that runs the tests has a git where the search always looks.
vi.mock(import('#backend/git/process/locator.ts'), async (original) => ({
  ...(await original()),
  // Replaces just the search, which now fails each time; the rest of the module stays real.
  withShellFallback: () => () => Promise.reject(new UnableToFindGitError()),
}))

test('without git, reads say so instead of answering that there is nothing', async () => {
  const { git, path } = await openGitPage()
  const requests = {
    status: git.status(path),
    log: git.log(path),
    summary: git.diffWorkingSummary(path),
    mergeBase: git.mergeBase(path),
    branches: git.branchList(path),
    remotes: git.listRemotes(path),
    stage: git.stage(path),
  }
  // `outcomeOf` turns each refusal into its code, so a request that wrongly succeeds shows up as
  // `ok` beside its name.
  const outcomes = await Promise.all(
    Object.entries(requests).map(async ([name, each]) => [name, await outcomeOf(each)]),
  )
  expect(outcomes).toEqual(Object.keys(requests).map((name) => [name, 'GIT_NOT_FOUND']))
})
