/*
 * Tests how tasks and branches get their names, and how failures of the model are told. The tables
 * feed the pure text functions one input at a time. The later tests run the real naming and notice
 * code on a database in memory, with only the model, the credits and a few callbacks replaced.
 * That work runs in the background, so these tests wait for an event, a poll or a turn of the
 * event loop before they check.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openAppDatabase } from '#backend/storage/app-database.ts'
import { createSettingsWriter } from '#backend/storage/settings-writer.ts'
import { QuillmereApiError } from '#backend/sync/ai/model-session.ts'
import { branchSlug, uniqueBranchName } from '../places/branch-names.ts'
import { recordAiQuotaNotice } from './ai-quota-notice.ts'
import { nameFromPrompt } from './prompt-name.ts'
import { smartNameTask } from './smart-name.ts'
import { cleanTitle, type TaskNamer } from './task-namer.ts'

/**
 * Each call opens its own database, so no names or settings pass from one test to another.
 */
function openGround() {
  const db = openAppDatabase(':memory:')
  onTestFinished(() => db.close())
  const { logger } = createRecordingLogger()
  return { db, logger, events: new BackendEventEmitter({ logger }) }
}

// A reply counts only if one paragraph is left once markup and announcements are gone. So "Sure!"
// above a title does no harm, but a title with an explanation below it gives null. Twenty words
// exceed the limit of fourteen. In the last row the cut at 60 units falls inside the emoji, and
// its first half is dropped too, which leaves 59 letters.
test.each([
  ['```text\n"Fix   the cart."\n```', 'Fix the cart'],
  ['修复购物车。\nMore', '修复购物车'],
  ['Sure!\n \nFix the cart', 'Fix the cart'],
  ["Here's a title:\n\n**Fix the cart**", 'Fix the cart'],
  ['Sure! Here is a title for your task: "Fix the cart"', 'Fix the cart'],
  ['Aquí tienes:\n- Arreglar el carrito', 'Arreglar el carrito'],
  ['**Título**: Arreglar el carrito', 'Arreglar el carrito'],
  ['```json\n{"title": "Fix the cart"}\n```', 'Fix the cart'],
  ['<title>Fix the cart</title>', 'Fix the cart'],
  ['OK button: keep the cart', 'OK button: keep the cart'],
  ["I'm sorry, but I can't assist with that request.", null],
  ['Sure! Here is a title for your task:', null],
  ['Fix the cart\n\nIt loses its items.', null],
  ['word '.repeat(20), null],
  [`${'a'.repeat(59)}😀 and more`, 'a'.repeat(59)],
])('the reply %j gives the title %j', (reply, title) => expect(cleanTitle(reply)).toBe(title))

// The second prompt has 66 characters. The cut at 60 ends in "along w", so the name goes back to
// the last space, at 58, and gets an ellipsis.
test.each([
  ['```\nat main.ts\n```\n## Fix **this** [crash](https://example.com):\nmore', 'Fix this crash'],
  [
    'Upgrade the test runner and everything that it drags along with it',
    'Upgrade the test runner and everything that it drags along…',
  ],
  [' \n--- ', ''],
])('the prompt %j gives the name %j', (prompt, name) => expect(nameFromPrompt(prompt)).toBe(name))

// In the last row `Fix` blocks `fix` despite its capital, and `fix-2/old` blocks `fix-2`, since
// git can't keep a branch and a folder of branches under one name.
test.each([
  ["Don't réparer package.lock (!)", [], 'dont-reparer-package-lock'],
  ['修复 カード', [], '修复-カード'],
  ['fix', ['Fix', 'fix-2/old'], 'fix-3'],
])('%j beside %j gets the branch %j', (name, existing, branch) => {
  expect(uniqueBranchName(branchSlug(name), existing)).toBe(branch)
})

test.each<{ name: string; generate: (rename: () => void) => TaskNamer['generate']; ends: object; taskName: string }>([
  {
    name: 'a title renames the task',
    generate: () => async () => 'Titled',
    ends: { outcome: 'ai' },
    taskName: 'Titled',
  },
  {
    name: "the person's own rename wins",
    // Renames the task while the model is still at work, so the title comes too late. The outcome
    // is still `ai`, because it is tracked before the names are compared.
    generate: (rename) => async () => (rename(), 'Titled'),
    ends: { outcome: 'ai' },
    taskName: 'Mine',
  },
  {
    name: 'a model that hangs is given up',
    // This promise ignores the abort signal, so the test ends only if the time limit itself ends
    // the wait.
    generate: () => () => new Promise(() => {}),
    ends: { reason: 'timeout' },
    taskName: 'Plain',
  },
  {
    name: 'a failure keeps the name',
    generate: () => () => Promise.reject(new Error('no')),
    ends: { reason: 'error' },
    taskName: 'Plain',
  },
])('$name', async ({ generate, ends, taskName }) => {
  const ground = openGround()
  const { db, events } = ground
  const { id: taskId } = db.createTask({ name: 'Plain', prompt: 'Work' })
  const track = vi.fn<(event: string, data: object) => void>()
  // The event with `active: false` comes from a `finally` block, after any rename, so it marks the
  // end in each of these cases.
  const ended = new Promise((resolve) => events.on('task-name-generating', ({ active }) => active || resolve(active)))
  smartNameTask({
    ...ground,
    track,
    namer: { generate: generate(() => db.renameTask(taskId, 'Mine')) },
    isEnabled: () => true,
    renameTask: async (id, name) => db.renameTask(id, name),
    reportAiError() {},
    readBranchConventions: async () => null,
    timeLimitMs: 10,
  }).scheduleSmartName({ taskId, prompt: 'Work', resourceLabels: [] })
  await ended
  // The match is partial for objects, which leaves out the task id and the duration, but the list
  // must hold exactly one call.
  expect([db.getTaskName(taskId), track.mock.calls]).toMatchObject([taskName, [['taskNamingResolved', ends]]])
})

test('why a model names no task is told once, and again after it has named one', async () => {
  const ground = openGround()
  const { db, events } = ground
  const told: unknown[] = []
  events.on('task-name-generating', ({ active, failure }) => active || told.push(failure))
  // Failing is the default. A title is queued for one call only, after which the model fails
  // again.
  const generate = vi.fn<TaskNamer['generate']>().mockRejectedValue(new Error('Not found'))
  const { scheduleSmartName } = smartNameTask({
    ...ground,
    track() {},
    namer: { generate },
    isEnabled: () => true,
    renameTask: async (id, name) => db.renameTask(id, name),
    reportAiError() {},
    readBranchConventions: async () => null,
  })
  for (const title of [null, null, 'Titled', null]) {
    if (title) generate.mockResolvedValueOnce(title)
    const { id: taskId } = db.createTask({ name: 'Plain', prompt: 'Work' })
    const count = told.length
    scheduleSmartName({ taskId, prompt: 'Work', resourceLabels: [] })
    // Waits for each run to end, as the next one compares its failure with the one remembered from
    // this run.
    await expect.poll(() => told.length).toBe(count + 1)
  }
  // The second failure equals the first and is not repeated. The title clears the memory, so the
  // same failure is told again in the fourth run.
  expect(told).toEqual(['Not found', undefined, undefined, 'Not found'])
})

test('a used-up quota is noted once in each credit cycle', async () => {
  const ground = openGround()
  const settings = createSettingsWriter(ground)
  const written = vi.spyOn(settings, 'set')
  // `getAiCredits` reads this variable at each call, so a new value starts a new credit period.
  let resetsOn = '2027-01-01'
  const getAiCredits = async () => ({ own: { used: 5, limit: 5 }, shared: null, resetsOn })
  const aiCredits = { invalidate() {}, getAiCredits }
  const { observe } = recordAiQuotaNotice({ ...ground, settings, aiCredits, getOrgId: async () => 'org' })
  const refuse = (quota?: object) => {
    observe(new QuillmereApiError('no', { status: 402, url: '', quota }))
    // The replaced lookups resolve at once, so the whole check has ended by the next
    // `setImmediate`, and the following refusal isn't skipped as a parallel one.
    return new Promise(setImmediate)
  }
  // An error without a quota is none of the notice's business.
  await refuse()
  expect(written).not.toHaveBeenCalled()
  await refuse({})
  await refuse({})
  resetsOn = '2027-02-01'
  await refuse({})
  // Three refusals with a quota give two writes: one for January, none for its repetition, one for
  // February.
  expect(written).toHaveBeenCalledTimes(2)
  expect(ground.db.getSettingParsed('ai.quotaNotice')).toMatchObject({ cycleKey: resetsOn, acknowledged: false })
})
