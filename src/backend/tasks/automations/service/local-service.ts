/*
 * Answers automation requests through a table of handlers that read and write the database, and
 * leaves the firing itself to a helper. A stored automation keeps its definition beside its state,
 * and leaves here flattened into one record. A run goes from queued to claimed and then gets a
 * final status with a finish time, or ends straight from queued. Claims, reports and skips look at
 * the run's present state before they write.
 */
import { randomUUID } from 'node:crypto'
import type { AiTriggerInput } from '#common/automations/automation.ts'
import { runEndReasons } from '#common/automations/run-end-reasons.ts'
import type { LocalAutomation, LocalRun } from '#backend/storage/tables/local-automations.ts'
import {
  AutomationServiceError,
  type AutomationRequest,
  type AutomationRequests,
  type AutomationService,
} from './automation-service.ts'
import { createFiring, firstDueAt, sourceKey, waitsForNextDay, type FiringParts } from './firing.ts'

const statusOfVerdict = { complete: 'done', fail: 'failed', dismiss: 'dismissed' } as const

/**
 * Reasons with which a run ended before it had a task, although it could have been done. `priorRun` is among them,
 * because somebody may make the item's agent work again just when its next run is claimed.
 */
const cutOffReasons = (['stoppedBeforeProcessing', 'claimResponseLost', 'shutdown', 'priorRun'] as const).map(
  (code) => runEndReasons[code],
)
const wasCutOff = (reason: string | null) => cutOffReasons.some((each) => each === reason)

const toRecord = ({ definition, ...automation }: LocalAutomation) => ({ ...definition, ...automation })

/**
 * Only the machine depends on the former automation: runHere wins, then the input's machine, then
 * the one stored before. An empty string passes the ?? and so drops the former machine, after
 * which isFor lets any machine take the runs.
 */
function toDefinition(given: AiTriggerInput, machineId: string, before?: LocalAutomation) {
  const { enabled: _enabled, runHere, ...input } = given
  // A prompt of mere spaces becomes an empty string, which lets actionId stand; any other prompt
  // drops the action.
  const prompt = input.prompt?.trim()
  return {
    ...input,
    name: input.name.trim(),
    prompt,
    actionId: prompt ? undefined : input.actionId,
    baseBranch: input.baseBranch?.trim(),
    taskGroup: input.taskGroup?.trim(),
    machineId: runHere ? machineId : (input.machineId ?? before?.definition.machineId),
  }
}

/**
 * The automation service in this process. It keeps everything in the database, and somebody must call `fireDue`
 * regularly.
 */
export function createLocalAutomationService(parts: FiringParts) {
  const { db, now } = parts
  const firing = createFiring(parts)
  const time = () => new Date(now()).toISOString()

  function requireAutomation(id: string): LocalAutomation {
    const automation = db.getLocalAutomation(id)
    if (automation) return automation
    throw new AutomationServiceError(404, `There is no automation ${id}. List the automations, and pick another.`)
  }

  function requireRun(runId: string): LocalRun {
    const run = db.getLocalRun(runId)
    if (run) return run
    throw new AutomationServiceError(404, `There is no automation run ${runId}.`)
  }

  const finish = (runId: string, status: string, failureReason: string | null) =>
    db.updateLocalRun(runId, { status, failureReason, finishedAt: time() })

  /**
   * Changes an automation. One that was switched on, or has another source now, begins anew: whatever happened before
   * is no news.
   */
  function change(before: LocalAutomation, definition: LocalAutomation['definition'], enabled: boolean) {
    const { id } = before
    db.transaction(() => {
      db.updateLocalAutomation(id, { definition, enabled, updatedAt: time() })
      // When neither the switch nor the source key differs, the due time, the known items and the
      // queued runs stay as they are.
      if (enabled === before.enabled && sourceKey(definition) === sourceKey(before.definition)) return
      db.updateLocalAutomation(id, {
        dueAt: enabled ? firstDueAt(definition, now()) : null,
        knownSince: null,
        askedAt: time(),
      })
      db.forgetLocalAutomationItems(id)
      // Queued runs stem from the state before and are ended here, so claimRun answers 'gone' for
      // them.
      for (const run of db.listQueuedLocalRuns()) {
        if (run.triggerId === id) finish(run.id, 'expired', enabled ? 'superseded' : 'disabled')
      }
    })
    return toRecord(requireAutomation(id))
  }

  // For an automation without a machine, the asking machine is compared with itself, so any
  // machine suits.
  const isFor = (machineId: string, { triggerId }: LocalRun) =>
    (requireAutomation(triggerId).definition.machineId || machineId) === machineId

  const answers: { [Name in keyof AutomationRequests]: (request: AutomationRequest<Name>) => unknown } = {
    listTriggers: () => db.listLocalAutomations().map(toRecord),
    createTrigger({ input, machineId }) {
      const { enabled = false } = input
      const [id, definition, createdAt] = [randomUUID(), toDefinition(input, machineId), time()]
      // Whoever lost the answer asks again, and a twin would do all its work a second time.
      const textOf = (each: Pick<LocalAutomation, 'definition' | 'enabled'>) =>
        JSON.stringify([each.definition, each.enabled])
      // The comparison is by JSON text: undefined fields drop out, so a definition read back
      // without them still matches, but the order of keys counts.
      const twin = db.listLocalAutomations().find((each) => textOf(each) === textOf({ definition, enabled }))
      if (twin) return toRecord(twin)
      const dueAt = (enabled && firstDueAt(definition, now())) || undefined
      db.addLocalAutomation({
        id,
        definition,
        enabled,
        dueAt,
        createdAt,
        updatedAt: createdAt,
        askedAt: createdAt,
      })
      return toRecord(requireAutomation(id))
    },
    updateTrigger({ id, input, machineId }) {
      const before = requireAutomation(id)
      return change(before, toDefinition(input, machineId, before), input.enabled ?? before.enabled)
    },
    setEnabled({ id, enabled }) {
      const before = requireAutomation(id)
      return change(before, before.definition, enabled)
    },
    async runNow({ id }) {
      await firing.fireNow(requireAutomation(id).id)
      return toRecord(requireAutomation(id))
    },
    deleteTrigger: ({ id }) => db.deleteLocalAutomation(requireAutomation(id).id),

    listRuns({ triggerId, before, limit }) {
      // A queued run that is not in this set gets the waiting reason in the answer only; the
      // stored run is not changed.
      const inTime = new Set(firing.listRunsInTime().map(({ id }) => id))
      return db
        .listLocalRuns(triggerId === null ? null : requireAutomation(triggerId).id, before, limit)
        .map((run) =>
          run.status !== 'queued' || inTime.has(run.id) ? run : { ...run, failureReason: waitsForNextDay },
        )
    },
    getRun: ({ runId }) => db.getLocalRun(runId),
    listEvents: ({ machineId }) =>
      firing
        .listRunsInTime()
        .filter((run) => isFor(machineId, run))
        .map((run) => ({ ...run, ...requireAutomation(run.triggerId).definition, aiTriggerId: run.triggerId })),
    // A run that is missing or finished is 'gone'. One that is claimed already, even by the same
    // machine, or meant for another machine is 'taken'. Nothing waits between check and update, so
    // two requests in this process can't both claim it.
    claimRun({ runId, machineId }) {
      const run = db.getLocalRun(runId)
      if (!run || run.finishedAt) return 'gone'
      if (run.status !== 'queued' || !isFor(machineId, run)) return 'taken'
      db.updateLocalRun(runId, { status: 'claimed', machineId, claimedAt: time() })
      return 'claimed'
    },
    reportRun({ runId, machineId, verdict, reason }) {
      const run = requireRun(runId)
      if (run.machineId !== machineId) throw new AutomationServiceError(409, 'The run is handled elsewhere.')
      // A report whose answer was lost comes again.
      if (run.finishedAt) return
      db.transaction(() => {
        // A cut-off run ends as 'superseded' only if firing did repeat it. Otherwise the verdict
        // counts: 'fail' with the shutdown reason is stored as 'failed' with that reason.
        const isRepeated = wasCutOff(reason) && firing.repeatCutOffRun(run)
        if (isRepeated) finish(runId, 'expired', 'superseded')
        else finish(runId, statusOfVerdict[verdict], reason)
      })
    },
    skipRun: ({ runId, machineId, failure }) =>
      db.transaction(() => {
        if (db.getLocalRun(runId)?.status !== 'queued') return
        // With the machine noted, a later report from it passes the machine check in reportRun and
        // returns quietly, as the run is finished.
        db.updateLocalRun(runId, { machineId })
        finish(runId, 'failed', `${failure.code}: ${failure.message}`)
      }),
  }

  // Being async, this turns an error that a handler throws at once into a rejected promise.
  const service: AutomationService = async (name, request) => answers[name](request)
  return { service, fireDue: firing.fireDue }
}
