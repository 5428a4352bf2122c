import { expect, test } from 'vitest'
import type { AdapterFactory } from '#backend/agents/adapters/adapter-host.ts'
import { createClaudeCodeAdapter } from '#backend/agents/adapters/claude-code/claude-code.ts'
import { createCodexAdapter } from '#backend/agents/adapters/codex/codex.ts'
import { jsonLines, openStoredAgent } from '#backend/agents/adapters/testing/stored-agent.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { createTerminalSessionSource } from '#backend/storage/insights/sources/terminal-source.ts'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import { createTerminalSessionListing } from './insights-sources.ts'

const item = (type: string, more: object) => ({ type: 'response_item', payload: { type, call_id: 'c', ...more } })
const said = (type: 'assistant' | 'user', block: object) => ({ type, message: { role: type, content: [block] } })
const refusal = "The user doesn't want to proceed with this tool use. The tool use was rejected."

test.each<{ name: string; create: AdapterFactory; records: object[]; status: string }>([
  {
    name: 'a command that the person refused has not failed',
    create: createClaudeCodeAdapter,
    records: [
      said('assistant', { type: 'tool_use', id: 'c', name: 'Bash', input: { command: 'rm x' } }),
      said('user', { type: 'tool_result', tool_use_id: 'c', is_error: true, content: refusal }),
    ],
    status: 'rejected',
  },
  {
    name: 'a failure that only the text of the output tells counts as one',
    create: createCodexAdapter,
    records: [
      item('function_call', { name: 'exec', arguments: '{}' }),
      item('function_call_output', { output: 'Script failed\nno such file' }),
    ],
    status: 'failed',
  },
])('$name', async ({ create, records, status }) => {
  using stored = openTestDatabase()
  using agent = openStoredAgent(create, { 'transcript.jsonl': jsonLines(...records) })
  const { database: db } = stored
  const [adapterId, resumeHandle, at] = [agent.adapter.id, 'conversation', '2026-01-01T00:00:00.000Z']
  db.saveSessionMetadata({ id: 's', adapterId, resumeHandle, strategy: 'terminal', createdAt: at, lastActiveAt: at })
  const key = { adapterId, accountId: null, platformSessionId: resumeHandle }
  db.saveTranscriptPath(key, `${agent.home}/transcript.jsonl`)
  const { logger } = createRecordingLogger()
  const getAdapterMap = () => new Map([[adapterId, agent.adapter]])
  const source = createTerminalSessionSource(createTerminalSessionListing({ db, logger, getAdapterMap }))
  const events = await source.read('s', {
    vocabulary: { knows: () => false, takesArguments: () => false },
    root: null,
    paths: { home: agent.home, dirs: [], configDir: null },
  })
  expect(events.filter(({ type }) => type === 'tool_call')).toMatchObject([{ callKey: 'c', status }])
})
