/*
 * Keeps one agent conversation going across back ends that die in the middle of it. Each round
 * starts an Orbiter process and records its session in a fresh database; then three back ends run
 * one after another on that same database, the first two with a step at which to be killed.
 * Afterwards the agent's own log and the stored transcript are compared with what an undisturbed
 * conversation gives, so both lost and repeated messages show up.
 */
import { join } from 'node:path'
import { entryFile } from '#backend/foundation/entries.ts'
import { openAppDatabase, type AppDatabase } from '#backend/storage/app-database.ts'
import { orbiterReadyLine, type OrbiterSettings } from '#common/orbiter/settings.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { startProgram } from '#test/kit/processes.ts'
import { scriptedAgent, type ScriptedAgent } from '#test/kit/scripted-agent.ts'
import type { Soak } from './soak.ts'
import { answerTo, incarnationId, prompts, sessionId, type TalkOptions } from './talking-backend.ts'

/** A little more than a conversation has, so that every step gets its turn. */
const stepsInAll = 139

export default {
  what: 'back ends that are killed at every step of a conversation with an agent in an Orbiter',
  rounds: stepsInAll,
  async run(rounds) {
    // As 47 and 139 share no factor, 139 rounds take each first step from 1 to 139 once: 21, 68,
    // 115, 23 and so on.
    for (let round = 0; round < rounds; round += 1) {
      // Far apart, so that a few rounds already meet different steps.
      const first = 1 + ((round * 47 + 20) % stepsInAll)
      await talkThrough([first, 1 + Math.floor(Math.random() * 60)])
    }
  },
} satisfies Soak

async function talkThrough(killAtSteps: number[]): Promise<void> {
  // Disposal runs in reverse order, so the Orbiter ends before the agent and the folder that holds
  // its files go.
  using folder = temporaryFolder()
  using agent = scriptedAgent()
  const settings: OrbiterSettings = { endpoint: join(folder.path, 's'), token: 'secret', folder: folder.path }
  await using orbiter = await startProgram({ command: process.execPath, args: [entryFile('orbiter')] })
  orbiter.stdin.end(JSON.stringify(settings))
  await orbiter.waitForOutput(new RegExp(orbiterReadyLine))

  const databasePath = join(folder.path, 'app.db')
  // The row must be there before the first back end starts, and the connection is closed again
  // before any of them opens the file.
  withDatabase(databasePath, (database) =>
    database.insertOrbiterSession({
      sessionId,
      incarnationId,
      endpoint: settings.endpoint,
      bearerToken: settings.token,
      installId: 'install',
      orbiter: { pid: orbiter.pid, startIdentity: 'linux:boot:1' },
      runtimeRefs: [],
      recovery: { version: 1, state: { sent: [], answered: [] } },
      now: new Date().toISOString(),
    }),
  )
  // The steps drawn start at 1, so the closing 0 names none of them and the last run is left to
  // finish.
  for (const killAtStep of [...killAtSteps, 0]) {
    const options = { databasePath, agent: [agent.command, ...agent.args], cwd: folder.path, killAtStep }
    await talk(options satisfies TalkOptions)
  }
  try {
    checkLines(agent)
    withDatabase(databasePath, checkTranscript)
  } catch (err) {
    // The second step is random, so a failure can be repeated only if the message tells it.
    throw new Error(`Killed at the steps ${killAtSteps.join(' and ')}`, { cause: err })
  }
}

async function talk(options: TalkOptions): Promise<void> {
  const script = join(import.meta.dirname, 'talking-backend.ts')
  await using backend = await startProgram({ command: process.execPath, args: [script, JSON.stringify(options)] })
  const { signal } = await backend.exited
  const isDone = /done after/.test(backend.output)
  // A back end may be done before it gets to its step, so either ending is accepted.
  if (!isDone && signal !== 'SIGKILL') throw new Error(`The back end ended by itself: ${backend.output}`)
}

/** One process heard everything, and everything once. */
function checkLines(agent: ScriptedAgent): void {
  const lines = agent.log().filter(({ kind }) => kind === 'line')
  const texts = lines.map(({ text }) => text)
  const expected = 2 + 2 * prompts
  // The length finds a missing line; the set finds one that was heard twice in place of another.
  if (new Set(texts).size !== expected || texts.length !== expected) {
    throw new Error(`The agent should have heard ${expected} different lines, and heard:\n${texts.join('\n')}`)
  }
  if (new Set(lines.map(({ pid }) => pid)).size !== 1) throw new Error('More than one agent was started')
}

function checkTranscript(database: AppDatabase): void {
  const texts = database.getSessionUpdates(sessionId).map(({ update: entry }) => {
    const update = entry.type === 'session_update' ? entry.update : null
    // Other updates count as empty text, and joining makes it irrelevant how the answers were cut
    // into chunks.
    return update?.sessionUpdate === 'agent_message_chunk' && update.content.type === 'text' ? update.content.text : ''
  })
  const expected = Array.from({ length: prompts }, (_, prompt) => answerTo(prompt)).join('')
  if (texts.join('') !== expected) throw new Error(`The transcript reads: ${texts.join('')}`)
}

function withDatabase(path: string, use: (database: AppDatabase) => void): void {
  const database = openAppDatabase(path)
  try {
    use(database)
  } finally {
    database.close()
  }
}
