/*
 * Sends a prompt with three attachments to a scripted agent that runs as a process of its own,
 * then compares what that agent received. The files are staged, turned into blocks and put after
 * the text, which already holds the context. Each file stands for one form of block: an image with
 * its data, a text as an embedded resource, and other bytes as a link.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'
import { injectContextBlock } from '#common/prompts/injected-context.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { startProgram } from '#test/kit/processes.ts'
import { promptOf, scriptedAgent } from '#test/kit/scripted-agent.ts'
import { connectAcpAgent } from '../acp/direct-connection.ts'
import { renderContextItemsBlock } from '../context/context-items.ts'
import { composePromptContext } from '../context/prompt-context.ts'
import { stageAttachmentFile } from '#backend/storage/attachments/attachment-files.ts'
import { attachmentsToBlocks } from './content-blocks.ts'

test('an agent gets the context, the text and the files of a prompt', async () => {
  // Nine bytes of 0xff are not valid UTF-8, so this file can't pass as text; the link expected
  // below gives the same size, 9.
  using folder = temporaryFolder({ 'dot.png': Buffer.from('iVBORw0KGgo=', 'base64'), 'app.bin': Buffer.alloc(9, 0xff) })
  // What `using` holds is disposed in reverse order, so the program ends before the agent's and
  // the test's folders go.
  using agent = scriptedAgent()
  await using program = await startProgram({ command: agent.command, args: agent.args })
  const client = connectAcpAgent({ sessionUpdate: () => {}, requestPermission: async () => ({}) }, program)
  await client.initialize({ protocolVersion: 1 })
  const { sessionId } = await client.newSession({ cwd: agent.folder, mcpServers: [] })

  const types = { 'dot.png': 'image/png', 'notes ü.md': 'text/markdown', 'app.bin': 'application/octet-stream' }
  // Paired with `types` by index, so both must keep the same order. The text file is this test
  // itself, which is read again for the comparison.
  const sources = [join(folder.path, 'dot.png'), fileURLToPath(import.meta.url), join(folder.path, 'app.bin')]
  const attachments = await Promise.all(
    Object.entries(types).map(async ([name, mimeType], index) => {
      const { path } = await stageAttachmentFile(join(folder.path, 'staging'), name, mimeType, sources[index]!, 99)
      return { name, mimeType, path }
    }),
  )
  // A reported attachment fails the test at once, rather than showing up as a missing block later.
  const { blocks } = await attachmentsToBlocks(attachments, (_attachment, err) => expect.unreachable(String(err)))
  const note = { id: 'n', type: 'markdown', version: 1, origin: 'prompt', content: 'Fix it' }
  const context = composePromptContext({
    blocks: { sharedContext: renderContextItemsBlock([note], [], true, 'inline') },
  })
  const { text } = injectContextBlock(context, promptOf({ do: 'say', text: 'ok' }))
  const answer = await client.prompt({ sessionId, prompt: [{ type: 'text', text }, ...blocks] })

  expect(answer.stopReason).toBe('end_turn')
  // The order of blocks counts here. In the text file's address the space becomes %20 and ü
  // becomes %C3%BC.
  expect(agent.received('session/prompt')[0]!.params.prompt).toEqual([
    { type: 'text', text },
    { type: 'image', data: 'iVBORw0KGgo=', mimeType: 'image/png', uri: 'attachment:dot.png' },
    {
      type: 'resource',
      resource: {
        text: readFileSync(sources[1]!, 'utf8'),
        mimeType: 'text/markdown',
        uri: 'attachment:notes%20%C3%BC.md',
      },
    },
    expect.objectContaining({
      type: 'resource_link',
      name: 'app.bin',
      size: 9,
      uri: expect.stringMatching(/^file:.*app\.bin$/),
    }),
  ])
})
