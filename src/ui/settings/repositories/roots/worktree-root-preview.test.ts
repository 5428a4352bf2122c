/*
 * Checks where the example worktree lands for several templates, and that a relative path or an
 * unknown token gives no preview.
 */
import { expect, test } from 'vitest'
import { worktreeRootPreview } from './worktree-root-preview.ts'

test.each([
  ['/work//<REPOSITORY_NAME>', '/work/my-app'],
  ['<REPOSITORY_PATH>.worktrees', '/projects/my-app.worktrees'],
  [String.raw`\\files\team\<REPOSITORY_NAME>`, String.raw`\\files\team\my-app`],
  ['work/<REPOSITORY_NAME>', undefined],
  ['/work/<BRANCH>', undefined],
])('worktrees for %s lie in %s', (template, expected) => {
  expect(worktreeRootPreview(template)?.exampleLandsAt).toBe(expected)
})
