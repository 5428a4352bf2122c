/*
 * Checks that a prompt which could not be sent can be taken back into the editor exactly once. The
 * same steps run on a live session and on one that exists just in the database. Restoring first
 * offers the held text with an id, and confirming with that id and the final draft then removes
 * the prompt from the session.
 */
import { rmSync, writeFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { waitUntil } from '#test/kit/processes.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import { openAgentPage } from './testing/test-agent-page.ts'

type AgentPage = Awaited<ReturnType<typeof openAgentPage>>

const at = '2026-01-01T00:00:00.000Z'

/** Ways to get a session with one prompt that could not be sent, because its only file was gone. */
const sessions = {
  // The first prompt never ends, so the second waits behind it. Its file is deleted in the
  // meantime, and cancelling the turn then makes the session try to send it, fail and hold it.
  async running({ start, settled, ask, transcript, folder }: AgentPage) {
    const sessionId = await start({ initialPrompt: promptOf({ do: 'hang' }) })
    await settled(sessionId, 'running')
    const path = `${folder}/gone.png`
    writeFileSync(path, 'x')
    const attachments = [{ name: 'gone.png', mimeType: 'image/png', path }]
    await ask('/agent/send-prompt', { sessionId, prompt: '', promptId: 'p', attachments, delivery: 'after-turn' })
    rmSync(path)
    await ask('/agent/cancel', { sessionId })
    await waitUntil(async () => (await transcript(sessionId)).includes('held: 1'), { what: 'the held prompt' })
    return sessionId
  },
  // Writes the same outcome straight into the database: the updates that queue and hold the
  // prompt, and the pending row with its text and attachments. No agent is started.
  async stored({ root: { db }, folder }: AgentPage) {
    db.saveSessionMetadata({ id: 's', adapterId: 'custom:a', label: 's', createdAt: at, lastActiveAt: at })
    db.appendSessionUpdate('s', { type: 'prompt_queued', promptId: 'p', text: '' }, at)
    const detail = { message: 'No', restoreId: 'batch' }
    db.appendSessionUpdate('s', { type: 'prompts_held', promptIds: ['p'], detail }, at)
    writeFileSync(`${folder}/gone.png`, 'x')
    const attachments = [{ name: 'gone.png', mimeType: 'image/png', path: `${folder}/gone.png` }]
    db.replaceSessionPendingPrompts('s', [{ promptId: 'p', position: 0, text: '', attachments }])
    return 's'
  },
}

test.each(['running', 'stored'] as const)(
  'what a %s session could not send is taken back once',
  async (state) => {
    const page = await openAgentPage()
    const { ask, request, transcript, folder, root } = page
    const sessionId = await sessions[state](page)
    const attachments = [{ name: 'gone.png', mimeType: 'image/png', path: `${folder}/gone.png` }]

    const held = await ask<{ restoreId: string; promptIds: string[] }>('/agent/restore-held-prompts', { sessionId })
    expect(held).toMatchObject({ promptIds: ['p'], text: '', attachments })
    const { restoreId, promptIds } = held
    const confirm = (text: string, ids = promptIds) => {
      const draft = { text, attachments }
      return request('/agent/confirm-held-prompt-restore', { sessionId, restoreId, promptIds: ids, draft })
    }
    // Ids that differ from the offered ones are a conflict and use nothing up, so the right
    // confirmation below still works.
    expect(await confirm('mine', ['other'])).toMatchObject({ status: 409 })
    const taken = { status: 200, answer: { text: 'mine', attachments } }
    expect(await confirm('mine')).toEqual(taken)
    // Repeating a confirmation with the same draft gets the same answer, so a lost reply costs no
    // text. A different draft gets null, because the prompt is already taken.
    expect(await confirm('mine'), 'a page that lost the answer').toEqual(taken)
    expect(await confirm('theirs'), 'another page').toEqual({ status: 200, answer: null })

    expect(await ask('/agent/restore-held-prompts', { sessionId })).toBeNull()
    expect(await transcript(sessionId)).toContain('dropped: removed')
    expect(root.db.getSessionPendingPrompts(sessionId)).toEqual([])
    // The draft that won is stored for the session's editor; the later `theirs` did not overwrite
    // it.
    expect(await ask(`/api/editor-draft?scope=session&scopeId=${sessionId}&field=prompt`)).toBe('mine')
  },
  60_000,
)
