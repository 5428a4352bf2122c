import type { TableContext } from '../table-context.ts'

/**
 * A message that an agent asked to send to another session. The agent's id for it tells a repetition from a second
 * message.
 */
export interface McpSend {
  callerSessionId: string
  /** The agent's own id for the message. */
  sendId: string
  targetSessionId: string
  /** How it is delivered. */
  as: string
  /** Whether it interrupts the target's turn. */
  interrupt: boolean
  digest: string
  state: 'sending' | 'sent'
  /** The outcome as JSON; null until it is sent. */
  result: string | null
  /** Milliseconds. */
  createdAt: number
}

export interface McpSendStore {
  /** Finds a message that was recorded at or after `notBefore`. */
  getMcpSend(callerSessionId: string, sendId: string, notBefore: number): McpSend | undefined
  /** Records a message unless its id is taken, and deletes every record from before `olderThan`. */
  beginMcpSend(send: Omit<McpSend, 'state' | 'result'>, olderThan: number): void
  finishMcpSend(callerSessionId: string, sendId: string, result: string): void
  /** Deletes a record, so that a failed message can be tried again under its id. */
  deleteMcpSend(callerSessionId: string, sendId: string): void
}

export function createMcpSendStore({ db, transaction }: TableContext): McpSendStore {
  const select = db.prepare<Omit<McpSend, 'interrupt'> & { interrupt: number }>(`
    SELECT caller_session_id AS callerSessionId, send_id AS sendId, target_session_id AS targetSessionId,
      send_as AS "as", interrupt, digest, state, result, created_at AS createdAt
    FROM mcp_sends WHERE caller_session_id = ? AND send_id = ? AND created_at >= ?`)
  const deleteOlder = db.prepare('DELETE FROM mcp_sends WHERE created_at < ?')
  const insert = db.prepare(`
    INSERT INTO mcp_sends
      (caller_session_id, send_id, target_session_id, send_as, interrupt, digest, state, created_at)
    VALUES (?, ?, ?, ?, ?, ?, 'sending', ?) ON CONFLICT DO NOTHING`)
  const finish = db.prepare(
    `UPDATE mcp_sends SET state = 'sent', result = ? WHERE caller_session_id = ? AND send_id = ?`,
  )
  const deleteOne = db.prepare('DELETE FROM mcp_sends WHERE caller_session_id = ? AND send_id = ?')

  return {
    getMcpSend(callerSessionId, sendId, notBefore) {
      const send = select.get(callerSessionId, sendId, notBefore)
      return send && { ...send, interrupt: send.interrupt === 1 }
    },
    beginMcpSend({ callerSessionId, sendId, targetSessionId, as, interrupt, digest, createdAt }, olderThan) {
      transaction(() => {
        deleteOlder.run(olderThan)
        insert.run(callerSessionId, sendId, targetSessionId, as, interrupt ? 1 : 0, digest, createdAt)
      })
    },
    finishMcpSend: (callerSessionId, sendId, result) => void finish.run(result, callerSessionId, sendId),
    deleteMcpSend: (callerSessionId, sendId) => void deleteOne.run(callerSessionId, sendId),
  }
}
