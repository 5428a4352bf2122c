/*
 * Runs a real scratch back end whose terminal agent is a Node one-liner that copies its stdin into
 * the file `heard`, so the test can compare exactly what was delivered. Half a line is typed
 * first, two prompts then pile up behind it, and the back end is shut down and reopened on the
 * same folder before they are released.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openScratchBackend } from '#test/kit/backend.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { endProcessesNaming, waitUntil } from '#test/kit/processes.ts'

test(
  'messages that wait behind half a line outlive the back end, and go in their order when the person says so',
  { timeout: 120_000 },
  async () => {
    const folder = temporaryFolder({})
    let root = openScratchBackend(folder.path, createRecordingLogger().logger)
    onTestFinished(async () => {
      await root.shutdown()
      endProcessesNaming(folder.path)
      folder.remove()
    })
    const { agent, db, terminal } = root
    const file = join(folder.path, 'heard')
    const args = ['-e', 'console.log("ready"); process.stdin.pipe(fs.createWriteStream(process.argv[1]))', file]
    const own = { id: 'a', name: 'Own', command: process.execPath, args, kind: 'terminal' }
    db.setSetting(customAgentsKey, JSON.stringify([own]))
    db.addTrustedFolder(folder.path, null)
    const request = { adapterId: 'custom:a', worktreePath: folder.path, initialPrompt: 'first' }
    const { sessionId } = await agent.startSession(request)
    // Reads `root` at each call, so after the restart it asks the second back end; `agent`, `db`
    // and `terminal` stay bound to the first.
    const record = () => root.agent.findSessionRecord(sessionId)!
    const hears = (lines: string) =>
      waitUntil(() => existsSync(file) && readFileSync(file, 'utf8') === lines, { what: lines, timeoutMs: 60_000 })
    await hears('first\n')

    // No newline follows, so the text stays an unfinished line. The first held message later
    // completes it, which is why the file ends up with `half one` and not `one`.
    terminal.sendInput(record().terminalId!, 'half ')
    for (const text of ['one', 'two']) await agent.sendPrompt(sessionId, { text, unattended: true })
    expect(record().terminalPromptDelivery).toMatchObject({ heldCount: 2, promptPreview: 'one' })

    await root.shutdown()
    root = openScratchBackend(folder.path, createRecordingLogger().logger)
    await waitUntil(() => record().terminalPromptDelivery?.heldCount === 2, { what: 'the held messages' })
    expect(await root.terminalAgents.sendHeldMessages(sessionId)).toBe(true)
    await hears('first\nhalf one\ntwo\n')
    // The first release emptied the queue, so a second finds nothing to send and gives false.
    expect([record().terminalPromptDelivery, await root.terminalAgents.sendHeldMessages(sessionId)]).toEqual([
      undefined,
      false,
    ])
  },
)
