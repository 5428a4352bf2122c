/*
 * Tests the reading and checking of stored attempts first, then the recovery store over real files
 * and a real database. The helper `stored` builds raw values as a file might hold them, and `kept`
 * is what reading should leave of one once the unusable parts are gone. The long test is one story
 * told in order: each call of `start` begins with empty memory on the same data folder, so
 * whatever a later one lists must have come from disk. Its steps depend on the files and events
 * that earlier steps left.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openAppDatabase } from '#backend/storage/app-database.ts'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { SessionNotFoundError } from '../manager/session-errors.ts'
import { readSubmissionAttempt, validateSubmissionAttempt } from './submission-attempts.ts'
import { createTerminalSubmissionRecovery } from './submission-recovery.ts'

/**
 * `payload` is merged into the default payload, while `more` is spread last and can replace it
 * whole: `stored({}, { prompt: null })` still has its review ids, but `stored({ payload: {} })`
 * has nothing in it.
 */
const stored = (more: object = {}, payload: object = {}) => ({
  sessionId: 's1',
  attemptId: 'a1',
  state: 'rejected',
  payload: { prompt: 'Fix it', reviewItemIds: ['r1'], ...payload },
  ...more,
})
const kept = {
  sessionId: 's1',
  attemptId: 'a1',
  state: 'rejected',
  payload: { prompt: 'Fix it', reviewItemIds: ['r1'] },
}
/**
 * The older form of an attachment, which carries its content in the record instead of a path.
 */
const inline = { name: 'a.txt', mimeType: 'text/plain', data: 'YQ==' }

// Undefined means that the whole attempt is dropped, `kept` that only the unusable part is. An
// attachment of unknown form costs the attempt, whereas one whose file is gone or cannot be
// written costs only the attachments.
test.each<[string, object, object | undefined]>([
  ['of another session', stored({ sessionId: 's2' }), undefined],
  ['in an unknown state', stored({ state: 'lost' }), undefined],
  ['without a prompt', stored({}, { prompt: null }), undefined],
  ['with marks that mean nothing', stored({ origin: 'else', restored: 1 }), kept],
  [
    'with marks that mean something',
    stored({ origin: 'staged_prompt', restored: true, rejectionReason: 'busy' }),
    { ...kept, origin: 'staged_prompt', restored: true, rejectionReason: 'busy' },
  ],
  ['with ids that are none', stored({}, { reviewItemIds: ['../r'] }), { ...kept, payload: { prompt: 'Fix it' } }],
  [
    'with a file that has gone',
    stored({}, { attachments: [{ name: 'x', mimeType: '', path: '/no/such/file' }] }),
    kept,
  ],
  ['with an attachment that is none', stored({}, { attachments: [{ name: 'x' }] }), undefined],
  ['with an older attachment that cannot be written', stored({}, { attachments: [inline] }), kept],
])('a stored attempt %s', (_name, value, expected) => {
  // The attachment root is a regular file, so no folder can be made below it and writing the
  // inline attachment must fail.
  using folder = temporaryFolder({ file: '' })
  expect(readSubmissionAttempt(value, 's1', `${folder.path}/file`)).toEqual(expected)
})

// Checking stops at the first fault, so the order counts: the 21 inline attachments are refused
// for their number, although a single one is already refused for its form.
test.each<[object, string]>([
  [stored({ attemptId: '../a' }), 'Invalid attempt id'],
  [stored({ state: '' }), 'Invalid recovery state'],
  [stored({ payload: {} }), 'A recovery attempt must have a prompt'],
  [stored({}, { attachments: {} }), 'Attachments must be an array'],
  [stored({}, { attachments: Array(21).fill(inline) }), 'A submission attempt may retain at most 20 attachments'],
  [stored({}, { attachments: [inline] }), 'Invalid attachment payload'],
  [stored({}, { attachments: [{ name: 'x', mimeType: '', path: 'x' }] }), 'path must be absolute: x'],
  [stored({}, { reviewItemIds: 'r1' }), 'The review item ids must be a list of ids'],
  [stored({ rejectionReason: 1 }), 'A rejection reason must be a string'],
  [stored({ origin: 'user' }), 'Invalid recovery origin'],
  [stored({ restored: 'yes' }), 'The restored flag must be a boolean'],
])('%o is refused', (attempt, message) => {
  expect(() => validateSubmissionAttempt(attempt)).toThrow(message)
})

test('a file that has gone takes no other attachment with it', () => {
  using folder = temporaryFolder({ 'a.txt': 'a' })
  // Both get a path, but only `a.txt` exists. The missing one is put first in the attempt, so
  // reading has to get past it.
  const [present, gone] = ['a.txt', 'b.txt'].map((name) => ({ name, mimeType: '', path: `${folder.path}/${name}` }))
  const attempt = readSubmissionAttempt(stored({}, { attachments: [gone, present] }), 's1', folder.path)
  expect(attempt?.payload.attachments).toEqual([present])
})

test('a prompt whose fate is unknown outlives the back end, and goes once it is known', () => {
  using folder = temporaryFolder({ 'a.txt': 'hello' })
  const dataDir = `${folder.path}/data`
  const database = openAppDatabase(`${folder.path}/app.db`)
  // `s3` gets no record, which is why saving for it fails below.
  for (const id of ['s1', 's2'])
    database.saveSessionMetadata({ id, adapterId: 'codex', createdAt: '1', lastActiveAt: '1' })
  const events = new BackendEventEmitter()
  const told: unknown[] = []
  events.on('terminal-submission-recovery-changed', (payload) => told.push(payload))
  const { logger: log, lines } = createRecordingLogger()
  // Stands for a new start of the back end: database, events and folder are shared, the attempts
  // in memory are not.
  const start = () => createTerminalSubmissionRecovery({ database, events, log, dataDir })

  const first = start()
  const attachments = [{ name: 'a.txt', mimeType: 'text/plain', path: `${folder.path}/a.txt` }]
  first.save('s1', {
    attemptId: 'a1',
    text: 'Fix it',
    outcome: 'sending',
    attachments,
    origin: 'composer',
    restored: false,
  })
  first.save('s2', { attemptId: 'b1', text: 'Stop', outcome: 'rejected' })
  expect(() => first.save('s3', { attemptId: 'c', text: '', outcome: 'sending' })).toThrow(SessionNotFoundError)
  const shown = {
    attemptId: 'a1',
    text: 'Fix it',
    outcome: 'sending',
    attachments: [{ name: 'a.txt', mimeType: 'text/plain', bytes: 5 }],
  }
  // The size is that of the file on disk, 5 for `hello`. The origin `composer` and the false
  // `restored` have left no trace.
  expect(told[0]).toEqual({ sessionId: 's1', attempts: [shown] })

  // Leaves `s2.json` without a session. The next start deletes it before anything is listed.
  database.deleteSessionMetadata('s2')
  const second = start()
  expect(readdirSync(`${dataDir}/terminal-submissions`)).toEqual(['s1.json'])
  expect([second.list('s1'), second.list('s2'), second.list('../s1')]).toEqual([
    [{ ...shown, outcome: 'uncertain' }],
    [],
    [],
  ])

  // `a2` takes the place of `a1`, so the later calls that name `a1` find nothing and must announce
  // nothing.
  second.save('s1', { attemptId: 'a2', text: 'Again', outcome: 'sending' }, { replacesAttemptId: 'a1' })
  second.settle('s1', 'a2', 'rejected')
  expect(second.list('s1')).toEqual([{ attemptId: 'a2', text: 'Again', outcome: 'rejected' }])
  told.length = 0
  second.clear('s1', 'a1')
  second.settle('s1', 'a1', 'delivered')
  expect(told).toEqual([])
  second.settle('s1', 'a2', 'delivered')
  expect([told, readdirSync(`${dataDir}/terminal-submissions`)]).toEqual([[{ sessionId: 's1', attempts: [] }], []])

  // Both recoveries exist before either reads. The first list turns the inline attachment into a
  // file and rewrites the record; the second reads that record and must not create a second file.
  writeFiles(dataDir, { 'terminal-submissions/s1.json': JSON.stringify([stored({}, { attachments: [inline] })]) })
  const [converted] = [start(), start()].map((recovery) => recovery.list('s1'))
  expect(converted![0]!.attachments).toEqual([{ name: 'a.txt', mimeType: 'text/plain', bytes: 1 }])
  expect(readdirSync(`${dataDir}/attachments/s1`)).toHaveLength(1)
  expect(readFileSync(`${dataDir}/terminal-submissions/s1.json`, 'utf8')).not.toContain('"data"')

  const broken = start()
  events.once('terminal-submission-recovery-changed', () => {
    throw new Error('listener')
  })
  // The listener throws inside `settle`, which must log it and not pass it on.
  broken.settle('s1', 'a1', 'delivered')
  expect(lines).toMatchObject([{ message: 'settling a terminal submission failed', fields: { sessionId: 's1' } }])
  database.close()
})
