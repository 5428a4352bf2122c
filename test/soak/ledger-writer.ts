import { randomUUID } from 'node:crypto'
import { acquireBackendDatabaseLock, openAppDatabase } from '#backend/storage/app-database.ts'
import type { SessionUpdate } from '#common/session/updates.ts'

/**
 * A back end that stores an Orbiter's frames as fast as it can until somebody kills it. It prints the number of each
 * frame that it would now acknowledge.
 */

export const sessionId = 'session'
export const incarnationId = 'incarnation'
/** Every such frame also brings a request of the agent, and moves the recovery state along. */
export const requestEvery = 5

export const textOfFrame = (seq: number) => `frame ${seq}`

function run(databasePath: string) {
  acquireBackendDatabaseLock(databasePath, { waitMs: 0 })
  const database = openAppDatabase(databasePath)
  const now = () => new Date().toISOString()

  if (!database.getOrbiterSession(sessionId)) {
    database.insertOrbiterSession({
      sessionId,
      incarnationId,
      endpoint: '/tmp/orbiter.sock',
      bearerToken: 'token',
      installId: 'install',
      orbiter: { pid: 4242, startIdentity: 'linux:boot:1' },
      runtimeRefs: [],
      recovery: { version: 1, state: { seq: 0 } },
      now: now(),
    })
  }
  const token = randomUUID()
  const owner = { token, pid: process.pid, startIdentity: String(process.hrtime.bigint()), acquiredAt: now() }
  const expectedOwner = database.getOrbiterSession(sessionId)?.owner ?? undefined
  if (!database.acquireOrbiterOwnerLease({ sessionId, incarnationId, owner, expectedOwner })) {
    throw new Error('The lease of the killed owner could not be taken over')
  }
  const scope = { sessionId, incarnationId, ownerToken: token }
  const updateOf = (seq: number): SessionUpdate => ({
    type: 'session_update',
    update: { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: textOfFrame(seq) } },
  })

  // An Orbiter may send again what it saw no acknowledgement for.
  const stored = database.getOrbiterWatermarks(sessionId, incarnationId).rx
  for (let seq = Math.max(1, stored - 2); ; seq += 1) {
    const requests = seq % requestEvery === 0
    if (seq % 7 === 0) {
      const frames = [seq, seq + 1, seq + 2].map((each) => ({ seq: each, semanticUpdates: [updateOf(each)] }))
      // A run that begins among stored frames is refused, so a replay takes those one by one.
      if (seq > stored && frames.every((frame) => frame.seq % requestEvery !== 0)) {
        database.ingestOrbiterNotificationFrames({ ...scope, direction: 'rx', frames })
        seq += 2
        console.log(seq)
        continue
      }
    }
    database.ingestOrbiterFrame({
      ...scope,
      direction: 'rx',
      seq,
      semanticUpdates: [updateOf(seq)],
      ...(requests && {
        pendingPrompts: [{ promptId: String(seq), position: 0, text: textOfFrame(seq) }],
        recovery: { version: 1, state: { seq }, updatedAt: now() },
        ledgerChanges: [
          {
            kind: 'request',
            requestDirection: 'rx',
            rpcId: { type: 'number', value: String(seq) },
            requestJson: JSON.stringify({ id: seq, method: 'session/request_permission' }),
            createdAt: now(),
          },
        ],
      }),
    })
    console.log(seq)
  }
}

if (process.argv[1] === import.meta.filename) run(process.argv[2] ?? '')
