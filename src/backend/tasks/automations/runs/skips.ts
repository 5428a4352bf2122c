/*
 * Turns the outcome of a launch that was skipped into a notice for the person and into a failure
 * for the automation service. Both start from the same outcome but cover different cases: an
 * outcome without a message for the person, such as `skipped-no-agent`, leaves no notice and still
 * gives a failure. Notices are kept as one JSON list under a single settings key, so recording one
 * reads the whole list, looks for the same id and writes the list back.
 */
import { hash } from 'node:crypto'
import { skippedTriggerNoticesKey, type SkippedTriggerNotice } from '#common/automations/run.ts'
import { isRecord } from '#common/json/read.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { SettingsWriter } from '#backend/storage/settings-writer.ts'
import type { ActionableEvent } from '../records.ts'
import type { RunFailure } from '../service/automation-service.ts'
import { isFolderScoped, repositoryPathOf } from './event-item.ts'
import type { AutomationLaunchResult } from './outcomes.ts'

/**
 * New notices are added at the end and the list is cut at the front, so the oldest make room.
 */
const maxNotices = 25

/** The message for the person. Undefined for an outcome about which they can do nothing. */
function noticeMessage(outcome: AutomationLaunchResult): string | undefined {
  const { event, result } = outcome
  // Tests `outcome.result` and not the separate `result`, because narrowing the latter would not
  // narrow `outcome` for reading `agentLabel`.
  if (outcome.result === 'skipped-signed-out') {
    return `Orvane skipped an automation because ${outcome.agentLabel} isn't signed in on this computer. Sign in to it, or edit the automation to run on a signed-in account.`
  }
  if (result === 'skipped-missing-action') {
    return 'Orvane skipped an automation because its Action was deleted. Update or remove the automation so future items can run.'
  }
  if (result === 'skipped-unsafe-prompt') {
    return 'Orvane skipped an automation because its prompt contains a tag Orvane reserves for its own instructions. Edit the prompt to remove it.'
  }
  if (result === 'skipped-unsupported-provider') {
    const named = event.providerRaw ? ` (${event.providerRaw})` : ''
    return `Orvane skipped an automation from a provider it doesn't support yet${named}.`
  }
  // Both outcomes mean that there is no place to work in. Whatever is left, such as
  // `skipped-error`, gives undefined and so no notice.
  return result === 'skipped-no-local-clone' || result === 'skipped-root-folder-missing'
    ? noPlaceMessage(event)
    : undefined
}

function noPlaceMessage(event: ActionableEvent): string {
  // What the person can do depends on the scope: a folder-scoped automation needs its folder, the
  // others need a repository.
  if (isFolderScoped(event)) {
    return event.rootFolder
      ? `Orvane skipped an automation because its repositories folder ${event.rootFolder} doesn't exist on this computer.`
      : 'Orvane skipped an automation because it has no repositories folder. Edit it in Settings → Automations and choose one so future items can run.'
  }
  const path = repositoryPathOf(event)
  return path
    ? `Orvane skipped an automation because ${path} isn't on this computer. Orvane clones a repository itself only when the automation's query names it or its owner (repo:, org: or user:); add the repository to Orvane, or name it in the query.`
    : "Orvane skipped an automation because the item doesn't name a repository Orvane can clone."
}

/**
 * Tells the person why a run was skipped. The same cause is told once for an automation, however many of its runs have
 * it.
 */
export function recordSkippedTriggerNotice(
  { db, settingsWriter, logger }: { db: AppDatabase; settingsWriter: SettingsWriter; logger: ScopedLogger },
  outcome: AutomationLaunchResult,
): void {
  const message = noticeMessage(outcome)
  if (!message) return
  const { event, result } = outcome
  // Drops the prefix, so `skipped-missing-action` becomes `missing-action`. Being signed out has a
  // word of its own. The reason begins the id and also goes to the log.
  const reason = result === 'skipped-signed-out' ? 'agent-signed-out' : result.replace('skipped-', '')
  // The message is part of the hash, so one automation gets a second notice when, for example,
  // another folder is missing, but not when the same one is missing again.
  const id = `${reason}:${hash('sha256', `${event.aiTriggerId}\n${message}`).slice(0, 16)}`
  try {
    // A stored value that isn't a list counts as empty, and entries that aren't records are
    // dropped with the next write.
    const stored = db.getSettingParsed(skippedTriggerNoticesKey)
    const notices = Array.isArray(stored) ? stored.filter(isRecord) : []
    // Acknowledged notices count as well, so the person isn't told again while the old notice is
    // still in the list.
    if (notices.some((notice) => notice.id === id)) return
    const added: SkippedTriggerNotice = { id, message, createdAt: new Date().toISOString(), acknowledged: false }
    // With 25 stored notices the new one makes 26, and the first is cut off.
    settingsWriter.set(skippedTriggerNoticesKey, JSON.stringify([...notices, added].slice(-maxNotices)))
  } catch (err) {
    // A notice that can't be stored is logged and given up, so the caller carries on.
    logger.warn('failed to record a skipped-trigger notice', { reason, runId: event.id, err })
  }
}

/** Describes a failure for the automation service. */
export function runFailureForOutcome(outcome: AutomationLaunchResult): RunFailure | undefined {
  const { provider, providerRaw = provider, rootFolder = '' } = outcome.event
  switch (outcome.result) {
    case 'skipped-no-local-clone':
      return noCloneFailure(outcome.event)
    case 'skipped-root-folder-missing':
      return { code: 'root-folder-missing', message: `repositories folder ${rootFolder} doesn't exist` }
    case 'skipped-missing-action':
      return { code: 'action-deleted', message: "the automation's Action was deleted" }
    case 'skipped-unsafe-prompt':
      return { code: 'unsafe-prompt', message: 'the prompt contains a reserved tag' }
    case 'skipped-no-agent':
      return { code: 'no-agent', message: outcome.reason ?? 'no agent is available to run it' }
    case 'skipped-signed-out':
      // Has the same code as `skipped-no-agent`; only the message tells the two apart.
      return { code: 'no-agent', message: `${outcome.agentLabel} isn't signed in` }
    case 'skipped-unsupported-provider':
      return { code: 'unsupported-provider', message: `provider ${providerRaw} isn't supported` }
    case 'skipped-error':
      return { code: 'error', message: 'an unexpected error' }
    // Undefined means that the outcome is no failure to report.
    default:
      return undefined
  }
}

function noCloneFailure(event: ActionableEvent): RunFailure {
  const path = repositoryPathOf(event)
  // The code follows the scope: `repo-not-cloned` without a folder, `no-local-clone` with one.
  if (!isFolderScoped(event)) {
    const message = path
      ? `${path} isn't tracked here, and the query doesn't name it`
      : "the item's repository isn't tracked here"
    return { code: 'repo-not-cloned', message }
  }
  // Only an event from outside GitHub that also names no repository is put down to the missing
  // folder. A GitHub event without a path still gets the clone message, in general words.
  const message =
    event.provider !== 'github' && !path
      ? 'the automation has no repositories folder'
      : `no single local clone of ${path ?? "the item's repository"}`
  return { code: 'no-local-clone', message }
}
