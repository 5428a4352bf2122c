/*
 * Checks that unfinished writing follows a worktree whose id and path change. Drafts are stored
 * for the old place, `movedWorktrees` is called directly instead of through an event, and the same
 * reads are then made for both places. The new one must have everything, the old one nothing.
 */
import { expect, test } from 'vitest'
import { keptEditsOf } from '#ui/changes/edits/kept-edits.ts'
import { changeCommitDraft, commitDraftOf } from '#ui/changes/panel/commit/commit-drafts.ts'
import { commitMessages, writeCommitMessage } from '#ui/changes/panel/commit/commit-messages.ts'
import type { CommentDraft } from '#ui/changes/review/comment-placement.ts'
import { commentHomes } from '#ui/changes/review/comments/comment-homes.ts'
import { commentTexts } from '#ui/changes/review/comments/comment-texts.ts'
import { movedWorktrees } from './moved-worktrees.ts'
import { renamedFilesOf, setRenamedFiles } from './renamed-files.ts'

test('what the person is writing about a worktree goes along when an agent moves that', () => {
  // Both id and path differ, since messages and comments are held by `task:` and the id, edits and
  // renamed files by the path.
  const [here, there] = [
    { id: 'one', path: '/here' },
    { id: 'two', path: '/there' },
  ]
  writeCommitMessage('task:one', 'Half a message')
  // Belongs to neither place and must survive the move unchanged.
  writeCommitMessage('task:other', 'Another')
  changeCommitDraft('task:one', { isOpen: true })
  commentHomes.setDraft('task:one', { path: 'cart.ts' } as CommentDraft)
  commentTexts.set('draft:task:one', 'Half a comment')
  const kept = keptEditsOf(here.path)
  setRenamedFiles(here.path, new Map([['cart.ts', 'basket.ts']]))

  movedWorktrees.call({ former: here, now: there })
  // `kept` was taken for the old path before the move, yet what is written through it now must
  // arrive at the new one.
  kept.keep({ path: 'cart.ts', text: 'Half an edit', baseHash: '' })
  const writtenAt = ({ id, path }: typeof here) => [
    commitMessages.read()[`task:${id}`],
    commitDraftOf(`task:${id}`).read().isOpen,
    commentHomes.draftOf(`task:${id}`)?.path,
    commentTexts.read(`draft:task:${id}`),
    keptEditsOf(path)
      .list()
      .map(({ text }) => text),
  ]
  expect(writtenAt(there)).toEqual(['Half a message', true, 'cart.ts', 'Half a comment', ['Half an edit']])
  expect(renamedFilesOf(there.path).get('cart.ts')).toBe('basket.ts')
  // `isOpen` reads as false rather than undefined, since a place without a draft still answers a
  // closed one.
  expect(writtenAt(here)).toEqual([undefined, false, undefined, undefined, []])
  expect(commitMessages.read()['task:other']).toBe('Another')
})
