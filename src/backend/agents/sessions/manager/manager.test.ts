import { expect, test } from 'vitest'
import { promptOf } from '#test/kit/scripted-agent.ts'
import { transcriptOf } from '../chat/test-session.ts'
import { openTestManager, scripted, type TestManager } from './test-manager.ts'

const transcript = ({ db }: TestManager, id: string) =>
  transcriptOf(db.getSessionUpdates(id).map(({ update }) => update))

test.each(['child', 'Orbiter'] as const)(
  'a session whose agent runs in its %s goes on after restarts where its transcript ended',
  async (road) => {
    const first = openTestManager({ road })
    const { sessionId, promptDelivered } = await first.manager.startSession({
      adapterId: scripted,
      worktreePath: first.folder,
      initialPrompt: 'say one',
    })
    expect(promptDelivered).toBe(true)
    await first.settled(sessionId, 'unread')

    let current: TestManager = first
    const places = []
    for (const word of ['two', 'three']) {
      current = await current.restart()
      await current.manager.recoverOrbiterSessions()
      const { epoch, lastSeq } = await current.manager.getSessionHistory(sessionId)
      await current.manager.sendPrompt(sessionId, promptOf({ do: 'say', text: word }))
      await current.settled(sessionId, 'running', 'unread')
      await current.settled(sessionId, 'unread')
      places.push({ epoch, lastSeq, frames: current.frames })
    }
    console.log(transcript(current, sessionId))
    console.log(
      JSON.stringify(places.map((p) => [p.epoch, p.lastSeq, p.frames.map((f) => [f.epoch, f.seq, f.update.type])])),
    )
  },
)
