/*
 * Covers how previews are paired with sessions, what the menu offers for a conversation without an
 * id, and how a take-over is confirmed and sent. The first two call plain functions with sample
 * sessions. The last draws a small component around the hook and holds each move open until the
 * test fails it, so that clicks can be tried while a move is under way.
 */
import { expect, test, vi } from 'vitest'
import type { ExternalSessionMove } from '#common/agents/discovered-conversation.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { translateToEnglish } from '#contract/messages/translator.ts'
import { renderView, sessionOf } from '#ui/session/view/testing/test-view.tsx'
import { ContinueHereConfirm, useExternalAdoption } from './external-adoption.tsx'
import { externalSessionMenuSections } from './external-menu.ts'
import { pairPreviewsWithSessions, type ExternalPreviewTarget } from './external-target.ts'

/**
 * Adapter and id go into the key of this conversation; the folder and the time of last activity
 * don't.
 */
const discovered = {
  adapterId: 'claude-code',
  sessionId: 'talk',
  cwd: '/shop',
  accountId: null,
  lastActiveAt: 0,
  previewAvailable: true,
}

test('a preview gives way to the session that holds its conversation now', () => {
  // It has no conversation id, so its preview can be paired only by the id of the session itself.
  const running = sessionOf({ id: 'live', adapterId: 'claude-code' })
  // The namesake has the same conversation id under another adapter and stands first, so comparing
  // ids alone would pick it instead of the holder.
  const sessions = [
    sessionOf({ id: 'namesake', adapterId: 'codex', conversationId: 'talk' }),
    sessionOf({ id: 'holder', adapterId: 'claude-code', conversationId: 'talk' }),
    running,
  ]
  const previews: [string, ExternalPreviewTarget][] = [
    ['stored', { kind: 'discovered', discovered }],
    ['other', { kind: 'discovered', discovered: { ...discovered, sessionId: 'another' } }],
    ['unnamed', { kind: 'live', session: running }],
    ['archived', { kind: 'archived' }],
  ]
  // The preview "other" finds no session with its key, and an archived one is passed over, so
  // neither is in the answer.
  expect(pairPreviewsWithSessions(new Map(previews), sessions)).toEqual([
    { previewId: 'stored', sessionId: 'holder' },
    { previewId: 'unnamed', sessionId: 'live' },
  ])
})

test('a conversation that its program has not saved yet stays where it is, and its menu says why', () => {
  const sections = externalSessionMenuSections(translateToEnglish, {
    target: { kind: 'live', session: sessionOf() },
    movePending: false,
    revealLabel: '',
    onContinueInTask() {},
    onCreateTask() {},
    onCopyText() {},
  })
  const entries = sections.flatMap(({ items }) => items)
  // Copying the id is missing because there is none, and preview and reveal are missing because no
  // handler was given for them. Continuing stays in the list and is locked.
  expect(entries.map(({ id }) => id)).toEqual(['continue-in-task', 'create-task', 'copy-working-directory'])
  expect(entries[0]).toMatchObject({ lockReason: 'The program has not saved this conversation yet' })
})

/**
 * Neither button is disabled while a move is pending, so a second click does reach the hook and
 * has to be turned away by the claim.
 */
function Adoption({ session }: { session: SessionRecord }) {
  const adoption = useExternalAdoption([session])
  return (
    <>
      <button type="button" onClick={() => adoption.fork(session.id)}>
        Fork
      </button>
      <button type="button" onClick={() => adoption.continueHere(session.id)}>
        Take over
      </button>
      <ContinueHereConfirm adoption={adoption} />
    </>
  )
}

test('a session is taken over once it is confirmed, by one move at a time, and again after a failure', async () => {
  const moves: { move: ExternalSessionMove; fail: (err: Error) => void }[] = []
  // The promise settles only when the test calls the stored fail, which keeps the move open for as
  // long as the test needs.
  const adoptExternalSession = (move: ExternalSessionMove) =>
    new Promise<never>((_resolve, fail) => void moves.push({ move, fail }))
  // Task, worktree and repo are all needed, or no move would be built. The running state brings up
  // the dialog's text for an agent at work, and makes whileActive true.
  const session = sessionOf({ external: true, taskId: 'task', worktreeId: 'tree', repoId: 'repo', state: 'running' })
  const { screen } = await renderView({
    session,
    agent: { adoptExternalSession },
    draw: (shown) => <Adoption session={shown} />,
  })
  const takeOver = async () => {
    await screen.getByRole('button', { name: 'Take over' }).click()
    await expect.element(screen.getByText('The agent is at work in the other program.')).toBeVisible()
  }
  await takeOver()
  await screen.getByRole('button', { name: 'Cancel' }).click()
  // The move waits for the confirmation, so after cancelling nothing has been sent.
  expect(moves).toEqual([])

  await takeOver()
  await screen.getByRole('button', { name: 'Continue here' }).click()
  // The first move is still open here and holds the claim, so this fork is dropped and the list
  // keeps its one entry.
  await screen.getByRole('button', { name: 'Fork' }).click()
  await vi.waitFor(() => expect(moves.map(({ move }) => move.mode)).toEqual(['continue-here']))
  expect(moves[0]!.move).toMatchObject({ sessionId: session.id, taskId: 'task', whileActive: true })

  // Failing the move shows the error and gives the claim back, which is why the same fork goes
  // through afterwards.
  moves[0]!.fail(new Error('The program answers no more'))
  await expect.element(screen.getByText('The program answers no more')).toBeVisible()
  await screen.getByRole('button', { name: 'Fork' }).click()
  await vi.waitFor(() => expect(moves.map(({ move }) => move.mode)).toEqual(['continue-here', 'fork']))
})
