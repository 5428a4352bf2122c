/*
 * Turns the facts of an approval into translated text. `approvalFactsText` is the way in:
 * `textOfKind` picks a builder by the kind of the facts, and the details then have their runs of
 * empty lines counted. Builders hand their possible lines to `listTexts`, where a condition that
 * doesn't hold leaves false, undefined, 0 or an empty string, which is dropped. The order of those
 * arguments is therefore the order in which a person reads the details. No state is kept between
 * calls.
 */
import type {
  ApprovalFacts,
  GitApprovalFacts,
  HoldCondition,
  NameList,
  SessionStartFacts,
  SettingChangeFacts,
  TaskArchiveFacts,
  TaskFamilyFacts,
  TaskUpdateFacts,
  WorktreeLoss,
} from '#common/approvals/facts.ts'
import type { PermissionLevel } from '#common/records/permission-level.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { findSetting, listSettings, settingLabel } from '#contract/settings/catalog.ts'
import type { SettingsCatalogEntry } from '#contract/settings/definitions.ts'
import { countEmptyLines } from '../empty-lines.ts'

/** An approval as text: a line that says what happens, and the details. */
export interface ApprovalText {
  summary: string
  details: string[]
}

/**
 * Counting the empty lines at this one place covers the details of all kinds. A prompt with 50
 * line breaks between two sentences keeps both and shows “49 empty lines” between them, so its end
 * isn't pushed out of sight.
 */
export function approvalFactsText(t: Translator, facts: ApprovalFacts): ApprovalText {
  const { summary, details } = textOfKind(t, facts)
  return { summary, details: details.map((detail) => countEmptyLines(t, detail)) }
}

function textOfKind(t: Translator, facts: ApprovalFacts): ApprovalText {
  switch (facts.kind) {
    case 'sync-operation':
    case 'sync-apply':
    case 'sync-abort':
    case 'sync-rollback':
    case 'compose':
    case 'compose-apply':
    case 'compose-split':
    case 'compose-undo':
      // These eight kinds share one shape of facts; the two builders tell them apart by `kind`
      // where that matters.
      return { summary: syncComposeSummary(t, facts), details: syncComposeDetails(t, facts) }
    case 'task-update':
      return {
        summary: t('approvals.summary.task-update', { task: facts.taskName }),
        details: taskUpdateDetails(t, facts),
      }
    case 'task-family':
      return taskFamilyText(t, facts)
    case 'task-archive': {
      const key = facts.cleanup ? 'approvals.summary.taskArchiveCleanup' : 'approvals.summary.task-archive'
      return { summary: t(key, { task: facts.taskName }), details: taskArchiveDetails(t, facts) }
    }
    case 'session-start-mode':
      return sessionStartText(t, facts)
    case 'setting-change':
      // A setting's value is already part of the summary. Without a `settingId` the change is to
      // an action's prompt, whose summary names just the action, so the new prompt goes into the
      // details.
      return { summary: settingSummary(t, facts), details: listTexts(facts.settingId === undefined && facts.value) }
    case 'terminal-command': {
      const { command, placeName: place } = facts
      const summary = place
        ? t('approvals.summary.terminalCommandIn', { command, place })
        : t('approvals.summary.terminalCommand', { command })
      return { summary, details: [] }
    }
    case 'session-rename': {
      const { sessionName: session, newName: name } = facts
      return { summary: t('approvals.summary.session-rename', { session, name }), details: [] }
    }
    case 'task-resource-archive': {
      const { restore, count, taskName: task } = facts
      const key = restore ? 'approvals.summary.taskResourcesRestore' : 'approvals.summary.taskResourcesArchive'
      return { summary: t(key, { count, task }), details: [] }
    }
    // The remaining kinds take their summary from the message named after the kind, so a new kind
    // that lands here needs such a message and a `name`. For a prompt sent to a session, the
    // interruption comes first and the text after it.
    default:
      return {
        summary: t(`approvals.summary.${facts.kind}`, { name: facts.name }),
        details: listTexts(facts.interrupt && t('approvals.detail.interrupts'), facts.text),
      }
  }
}

/** The texts that aren't false or empty. */
const listTexts = (...texts: (string | false | 0 | undefined | null)[]): string[] =>
  texts.filter((text) => typeof text === 'string' && text !== '') as string[]

const joinNames = (named: readonly { name: string }[]) => named.map(({ name }) => name).join(', ')

function syncComposeSummary(t: Translator, { kind, syncType, onto, placeName: place }: GitApprovalFacts): string {
  // Both the type and the target are needed to say “Rebase shop on fix onto main”. With one of
  // them missing, the message of the kind is used, such as “Apply the prepared update to shop”.
  if (!syncType || !onto) return t(`approvals.summary.${kind}`, { place })
  return t(syncType === 'merge' ? 'approvals.summary.merge' : 'approvals.summary.rebase', { place, onto })
}

export function syncComposeDetails(t: Translator, facts: GitApprovalFacts): string[] {
  const { kind, syncType, onto, newBranch, replacesOriginal, baseBranch, pushAfterUpdate, risk } = facts
  const hasTarget = syncType !== undefined && onto !== undefined
  // An undefined `pushAfterUpdate` adds no line, whereas false says that the result stays local.
  // Testing for truth alone would mix up the two.
  const mayPush = (kind === 'sync-operation' || kind === 'sync-apply') && pushAfterUpdate !== undefined
  // A `conflictedFiles` of 0 is dropped like a missing one, so no line speaks of 0 files.
  return listTexts(
    hasTarget && t(syncType === 'merge' ? 'approvals.detail.syncMerge' : 'approvals.detail.syncRebase', { onto }),
    hasTarget && t(facts.autoApply ? 'approvals.detail.autoApply' : 'approvals.detail.forReview'),
    mayPush && t(pushAfterUpdate ? 'approvals.detail.syncPushPublished' : 'approvals.detail.syncLocalOnly'),
    facts.workingDirectory && t('approvals.detail.composeWorkingDirectory'),
    facts.inPlace && t('approvals.detail.composeInPlace'),
    newBranch &&
      t(replacesOriginal ? 'approvals.detail.composeReplacesOriginal' : 'approvals.detail.composeNewBranch', {
        branch: newBranch,
      }),
    baseBranch && t('approvals.detail.splitBase', { branch: baseBranch }),
    facts.force && t('approvals.detail.undoForce'),
    riskText(t, facts),
    risk?.conflictedFiles && t('approvals.detail.syncConflicts', { count: risk.conflictedFiles }),
  )
}

/**
 * Returns false where the risk needs no line of its own; `listTexts` then leaves it out.
 */
function riskText(t: Translator, { kind, risk }: GitApprovalFacts): string | false {
  switch (risk?.reason) {
    case 'clean':
      return t('approvals.detail.syncNoConflicts')
    case 'dropped-commits':
      // The reason can come without a number, and the message then gets 0.
      return t('approvals.detail.syncDroppedCommits', { count: risk.droppedCommits ?? 0 })
    case 'merge-commits':
      return t('approvals.detail.syncMergeCommits', { count: risk.mergeCommits ?? 0 })
    case 'prepared-only':
      return t('approvals.detail.syncAbortKeepsBranch')
    case 'deletes-undo':
      return t('approvals.detail.syncAbortDropsUndo')
    case 'ai-resolved':
      return false
    default:
      // Reached without a risk, or with a reason that has no case above. Just 'sync-apply' then
      // says that conflicts are unknown; for the other kinds nothing is said.
      return kind === 'sync-apply' && t('approvals.detail.syncConflictsUnknown')
  }
}

/**
 * Each pair holds the text for one given pull request first and the text for any pull request
 * second. `approvalHoldUntilText` takes them by position, so the order matters.
 */
const holdTexts = {
  ci: ['approvals.detail.holdUntilCi', 'approvals.detail.holdUntilCiAny'],
  review: ['approvals.detail.holdUntilReview', 'approvals.detail.holdUntilReviewAny'],
  'pr-closed': ['approvals.detail.holdUntilPrClosed', 'approvals.detail.holdUntilPrClosedAny'],
} as const

export function approvalHoldUntilText(t: Translator, until: HoldCondition): string {
  switch (until.on) {
    case 'task-done':
      return t('approvals.detail.holdUntilTaskDone', { task: until.task })
    case 'time': {
      const time = new Date(until.at)
      const format = new Intl.DateTimeFormat(t.locale, { dateStyle: 'medium', timeStyle: 'short' })
      // A time that can't be parsed, such as “some day”, is shown as it was written. The check has
      // to come first, because `format` throws a RangeError for an invalid date.
      const text = Number.isNaN(time.getTime()) ? until.at : format.format(time)
      return t('approvals.detail.holdUntilTime', { time: text })
    }
    default: {
      // Conditions other than a task or a time have to be keys of `holdTexts`.
      const [ofOne, ofAny] = holdTexts[until.on]
      return until.pr === 'any' ? t(ofAny) : t(ofOne, { pr: shortPullRequest(until.pr) })
    }
  }
}

/** Shortens a pull request's address to `shop#12`; other texts stay as they are. */
function shortPullRequest(text: string): string {
  // Takes the path segment before the pull request part as the repository, so `/shop/pull/12`
  // gives `shop#12`. The optional `-/` fits GitLab's merge requests. Without a match the empty
  // array leaves `number` undefined, and the text is returned unchanged.
  const [, repository, number] =
    /\/([^/]+)\/(?:-\/)?(?:pull|pulls|merge_requests|pull-requests)\/(\d+)/.exec(text) ?? []
  return number ? `${repository}#${number}` : text
}

export function taskUpdateDetails(t: Translator, facts: TaskUpdateFacts): string[] {
  const { stage, hold, until, later, name, group, stopsAgents = [] } = facts
  // Without a stage this stays undefined and adds no line. 'automatic' has a sentence of its own,
  // as it isn't the name of a stage.
  const stageText =
    stage === 'automatic'
      ? t('approvals.detail.stageAutomatic')
      : stage && t('approvals.detail.stage', { stage: t(`approvals.stage.${stage}`) })
  // A condition in `until` takes the place of the plain hold line, so a hold isn't told twice.
  // `hold` and `later` have three states: true and false each have a text, and undefined means
  // that the update leaves them alone.
  return listTexts(
    stageText,
    until ? approvalHoldUntilText(t, until) : hold && t('approvals.detail.holdOn'),
    hold === false && t('approvals.detail.holdOff'),
    later !== undefined && t(later ? 'approvals.detail.laterOn' : 'approvals.detail.laterOff'),
    name && t('approvals.detail.rename', { name }),
    group && t(group.create ? 'approvals.detail.groupCreate' : 'approvals.detail.groupJoin', { name: group.name }),
    facts.ungroup && t('approvals.detail.groupLeave'),
    stopsAgents.length > 0 &&
      t('approvals.detail.stopsAgents', { count: stopsAgents.length, names: joinNames(stopsAgents) }),
    facts.unarchive && t('approvals.detail.unarchive'),
    facts.outsideFamily && t('approvals.detail.outsideItsWork'),
  )
}

export function taskFamilyText(t: Translator, facts: TaskFamilyFacts): ApprovalText {
  const { taskName: task, adopterName: adopter, family, adopterSide, targetSide } = facts
  const names = { task, adopter }
  const isTask = facts.adopterKind === 'task'
  // Makes the lines for both sides, the adopter's first, and skips a side without names. If the
  // adopter's side is empty and the task's has Cart and 2 more, the one line is “Login” also gains
  // Cart and 2 more.
  const sides = (key: 'approvals.detail.familyGains' | 'approvals.detail.familyLoses') =>
    [
      { side: adopter, list: adopterSide },
      { side: task, list: targetSide },
    ]
      .filter(({ list }) => list.names.length > 0)
      .map(({ side, list }) => t(key, { side, names: printNames(t, list) }))
  // `family` tells the direction: true connects the task to the adopter's work, otherwise it is
  // taken out, and the same sides are told as losses.
  if (family) {
    const details = listTexts(
      isTask ? t('approvals.detail.familyAdoptTask') : t('approvals.detail.familyAdoptChat', names),
      ...sides('approvals.detail.familyGains'),
      isTask && t('approvals.detail.familyStartLinks', { task }),
    )
    return { summary: t('approvals.summary.taskFamilyAdopt', names), details }
  }
  const details = listTexts(
    t(isTask ? 'approvals.detail.familyDropTask' : 'approvals.detail.familyDropChat', names),
    ...sides('approvals.detail.familyLoses'),
    facts.staysInFamily && t('approvals.detail.familyStays', names),
  )
  return { summary: t('approvals.summary.taskFamilyDrop', names), details }
}

/**
 * `more` is the number of those left out of `names`, not the total.
 */
function printNames(t: Translator, { names, more }: NameList): string {
  const text = names.join(', ')
  return more > 0 ? t('approvals.namesAndMore', { names: text, count: more }) : text
}

export function taskArchiveDetails(t: Translator, facts: TaskArchiveFacts): string[] {
  const { cleanup, worktrees = [], stopsSessions = [] } = facts
  const worktreeTexts = worktrees.map(({ name, loss }) => {
    // An empty `loss` joins to an empty string, which picks the line saying that nothing is lost.
    // With one uncommitted file and null for the unmerged commits, both texts end up in one line,
    // separated by a comma.
    const losses = lossTexts(t, loss).join(', ')
    return losses
      ? t('approvals.detail.worktreeAtRisk', { name, loss: losses })
      : t('approvals.detail.worktreeClean', { name })
  })
  // Worktrees are mentioned just when the cleanup deletes them. Stopped sessions are told either
  // way.
  return listTexts(
    ...(cleanup ? worktreeTexts : []),
    stopsSessions.length > 0 &&
      t('approvals.detail.stopsSessions', { count: stopsSessions.length, names: joinNames(stopsSessions) }),
    facts.outsideFamily && t('approvals.detail.outsideItsWork'),
  )
}

/**
 * Null means that the number couldn't be told and gets a text of its own, while 0 and undefined
 * add nothing. Hence the comparison with null before the test for truth: both are falsy, and an
 * unknown loss would otherwise vanish.
 */
function lossTexts(t: Translator, { uncommittedFiles, unmergedCommits, unreachableCommits }: WorktreeLoss): string[] {
  return listTexts(
    uncommittedFiles === null
      ? t('approvals.loss.uncommittedUnknown')
      : uncommittedFiles && t('approvals.loss.uncommittedFiles', { count: uncommittedFiles }),
    unmergedCommits === null
      ? t('approvals.loss.unmergedUnknown')
      : unmergedCommits && t('approvals.loss.unmergedCommits', { count: unmergedCommits }),
    unreachableCommits === null
      ? t('approvals.loss.unreachableUnknown')
      : unreachableCommits && t('approvals.loss.unreachableCommits', { count: unreachableCommits }),
  )
}

const modeLabel = (t: Translator, mode: PermissionLevel) => t(`approvals.mode.${mode}`)

export function sessionStartText(t: Translator, facts: SessionStartFacts): ApprovalText {
  const { agentName: agent, taskName: task, newPlace, mode, modeName, defaultMode, accountName, starterMode } = facts
  // `defaultMode` goes before `mode`: if both are set, the summary speaks of the default, and the
  // details add that the permissions are unknown.
  const summary = () => {
    if (defaultMode) return t('approvals.summary.sessionStartDefault', { agent, task })
    if (!mode) return t('approvals.summary.sessionStart', { agent, task })
    return t('approvals.summary.sessionStartMode', { agent, task, mode: modeLabel(t, mode) })
  }
  // Stays undefined when no place is created, and then adds no line.
  const place =
    newPlace &&
    (newPlace.branchName
      ? t('approvals.detail.createsWorktreeOnBranch', { repo: newPlace.repoName, branch: newPlace.branchName })
      : t('approvals.detail.createsWorktree', { repo: newPlace.repoName }))
  // `modeName` is told just without a `mode`, since the summary names the mode otherwise.
  const details = listTexts(
    facts.outsideFamily && t('approvals.detail.unrelatedTask', { task }),
    place,
    defaultMode && t('approvals.detail.permissionsUnknown'),
    !mode && modeName && t('approvals.detail.inheritsMode', { mode: modeName }),
    accountName && t('approvals.detail.startAccount', { account: accountName }),
    starterMode && t('approvals.detail.startsAbove', { mode: modeLabel(t, starterMode) }),
    facts.writesInPlan && t('approvals.detail.writesInPlan'),
    // The prompt comes last, since its words may read like one of the lines above.
    facts.prompt && t('approvals.detail.startPrompt', { prompt: facts.prompt }),
  )
  return { summary: summary(), details }
}

function settingSummary(t: Translator, { settingId, actionName, value }: SettingChangeFacts): string {
  if (settingId === undefined) return t('approvals.summary.actionPrompt', { action: actionName ?? '' })
  // Takes the agent's id out of the setting's id: 'agents.codex.enabled' gives 'codex'. Other
  // settings leave it undefined and are looked up without adapters.
  const [, adapterId] = /^agents\.([^.]+)\./.exec(settingId) ?? []
  // The id doubles as the name, so the label reads “codex: Offer this agent”.
  const adapters = adapterId ? [{ id: adapterId, name: adapterId }] : []
  const settings = listSettings({ adapterIds: adapters.map(({ id }) => id), production: false })
  const descriptor = findSetting(settings, settingId)
  // A setting that the catalog doesn't have is shown by its id, so the person still sees what
  // would change.
  const setting = descriptor ? settingLabel(descriptor, adapters, t) : settingId
  return t('approvals.summary.setting', { setting, value: settingValueText(t, descriptor, value) })
}

/** The text for a setting's value. Agents write some values as words. */
export function settingValueText(t: Translator, descriptor: SettingsCatalogEntry | undefined, value: string): string {
  // Without an entry in the catalog there is no type to go by, so the value is shown as written.
  if (descriptor?.kind !== 'value') return value
  const { type } = descriptor
  if (type.kind === 'boolean' && value === 'on') return t('approvals.value.settingOn')
  if (type.kind === 'boolean' && value === 'off') return t('approvals.value.settingOff')
  if (type.kind === 'string' && value === 'empty') return t('approvals.value.settingEmpty')
  // A string may really be the word “default”, and so may an enum that lists it. There the word is
  // shown as it is; for other types it stands for the setting's default and is translated.
  const isOwnValue = type.kind === 'string' || (type.kind === 'enum' && type.values.includes('default'))
  return value === 'default' && !isOwnValue ? t('approvals.value.settingDefault') : value
}
