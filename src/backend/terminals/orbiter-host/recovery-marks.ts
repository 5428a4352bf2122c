import { isRecord, type JsonRecord } from '#common/json/read.ts'
import type { OrbiterSessionRecord } from '#backend/storage/ledger/orbiter-sessions.ts'

/** The members of the recovery state that this folder writes. All others belong to the session or terminal. */
interface RecoveryMarks {
  /** The incarnation has ended for good. */
  lifecycle?: 'stopped'
  /** The person said that the processes have ended, where nothing else could tell. */
  processEndConfirmedByUser?: true
  /** The Orbiter wasn't told to start a program yet. Once it is gone, nothing of it runs. */
  spawnPending?: true
  /** An agent may have been started. */
  agentSpawnUnknown?: true
}

const marksOf = ({ recovery: { state } }: OrbiterSessionRecord): JsonRecord => (isRecord(state) ? state : {})

export const isStopped = (record: OrbiterSessionRecord) => marksOf(record).lifecycle === 'stopped'
export const isSpawnPending = (record: OrbiterSessionRecord) => marksOf(record).spawnPending === true
export const isEndConfirmed = (record: OrbiterSessionRecord) => marksOf(record).processEndConfirmedByUser === true

export const withMarks = (record: OrbiterSessionRecord, marks: RecoveryMarks) => ({ ...marksOf(record), ...marks })
