import { isRecord, type JsonRecord } from '#common/json/read.ts'
import type { OrbiterSessionRecord } from '#backend/storage/ledger/orbiter-sessions.ts'

/** What this folder notes in the recovery state, which otherwise belongs to the session or terminal. */
interface RecoveryMarks {
  /** The incarnation has ended for good. */
  lifecycle?: 'stopped'
  /** The user said so, where nothing else could tell. */
  processEndConfirmedByUser?: true
  /** The Orbiter was not yet told to start a program: once it is gone, nothing of it runs. */
  spawnPending?: true
  /** An agent may have been started. */
  agentSpawnUnknown?: true
}

const marksOf = ({ recovery: { state } }: OrbiterSessionRecord): JsonRecord => (isRecord(state) ? state : {})

export const isStopped = (record: OrbiterSessionRecord) => marksOf(record).lifecycle === 'stopped'
export const isSpawnPending = (record: OrbiterSessionRecord) => marksOf(record).spawnPending === true
export const isEndConfirmed = (record: OrbiterSessionRecord) => marksOf(record).processEndConfirmedByUser === true

export const withMarks = (record: OrbiterSessionRecord, marks: RecoveryMarks) => ({ ...marksOf(record), ...marks })
