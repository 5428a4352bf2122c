/*
 * Turns the facts of an approval request into English text. The kind of the facts picks the
 * wording: short kinds are worded in place, kinds that differ only in their opening words share a
 * table, and the longer ones go to a helper. Several helpers build a list in which a fact that
 * doesn't apply is a falsy value, and drop those before joining, so an absent fact leaves no gap
 * or stray punctuation. The function for lost work stands apart and returns separate phrases
 * instead of one text. Nothing here keeps state, so the same facts give the same words.
 */
import type {
  ApprovalFacts,
  GitApprovalFacts,
  HoldCondition,
  SessionStartFacts,
  TaskArchiveFacts,
  TaskFamilyFacts,
  TaskUpdateFacts,
  WorktreeLoss,
} from '#common/approvals/facts.ts'

/**
 * One sentence in English on what an agent asks for: for other agents, and for where its facts can't be told in the
 * person's language.
 */
export function summarizeApproval(facts: ApprovalFacts): string {
  switch (facts.kind) {
    case 'task-update':
      return summarizeTaskUpdate(facts)
    case 'task-archive':
      return summarizeTaskArchive(facts)
    case 'task-family':
      return summarizeTaskFamily(facts)
    case 'session-start-mode':
      return summarizeSessionStart(facts)
    case 'setting-change': {
      // With an action name, the sentence names the action and leaves the value out; otherwise it
      // gives the setting's id and its new value.
      const { settingId, actionName, value } = facts
      return actionName ? `Change the prompt of action ${quote(actionName)}` : `Set ${settingId} to ${quote(value)}`
    }
    case 'terminal-command':
      return `Run ${quote(facts.command)}${facts.placeName ? ` in ${quote(facts.placeName)}` : ''}`
    case 'session-rename':
      return `Rename session ${quote(facts.sessionName)} to ${quote(facts.newName)}`
    case 'task-resource-archive': {
      // A count of 1 gives 'Archive 1 resource of task "A"', a count of 2 'Archive 2 resources of
      // task "A"'.
      const { restore, count, taskName } = facts
      return `${restore ? 'Restore' : 'Archive'} ${counted(count, 'resource')} of ${task(taskName)}`
    }
    // These kinds share one sentence: the words from namedActions, then the quoted name. A kind
    // added to this group needs its entry in that table too.
    case 'session-send-prompt':
    case 'session-send-inbox':
    case 'session-archive':
    case 'task-file-detach':
    case 'task-note-restore':
    case 'terminal-stop':
    case 'worktree-delete':
    case 'github-issue-delete':
    case 'browser-evaluate':
      return `${namedActions[facts.kind]} ${quote(facts.name)}${facts.interrupt ? ', which stops its running turn' : ''}`
    // Only git kinds are left here as far as the type checker can tell, so another new kind
    // without a case of its own fails to compile at this call instead of getting a git sentence.
    default:
      return summarizeGitAction(facts)
  }
}

/**
 * Each text has to read well with a quoted name straight after it, as in 'Stop terminal "x"'.
 */
const namedActions = {
  'session-send-prompt': 'Send a prompt to session',
  'session-send-inbox': 'Send a message to session',
  'session-archive': 'Archive session',
  'task-file-detach': 'Detach the file',
  'task-note-restore': 'Restore an earlier version of note',
  'terminal-stop': 'Stop terminal',
  'worktree-delete': 'Delete worktree',
  'github-issue-delete': 'Delete issue',
  'browser-evaluate': 'Run an expression in the page',
} as const

const quote = (name: string) => `"${name}"`
const task = (name: string) => `task ${quote(name)}`
/**
 * Adds a plain "s" for anything but 1, zero included, so the noun has to be regular and come last.
 * Words that follow the noun are added by the caller, as describeLostWork does for unreachable
 * commits.
 */
const counted = (count: number, noun: string) => `${count} ${noun}${count === 1 ? '' : 's'}`
const plural = (items: readonly unknown[], one: string, many: string) => (items.length === 1 ? one : many)
/**
 * British English puts no comma before the last "and": three items read "a, b and c". An empty
 * list gives an empty string, on which summarizeTaskUpdate relies.
 */
const sentenceList = new Intl.ListFormat('en-GB')
const quotedList = (named: readonly { name: string }[]) => sentenceList.format(named.map(({ name }) => quote(name)))

/** The parts of a sentence that apply. */
const present = (parts: readonly (string | false | undefined)[]) => parts.filter((part) => Boolean(part)) as string[]
const join = (parts: readonly (string | false | undefined)[], separator: string) => present(parts).join(separator)

/**
 * The Record type demands a wording for each git kind, so a new kind can't be added without one.
 */
const gitActions: Record<GitApprovalFacts['kind'], (place: string) => string> = {
  'sync-operation': (place) => `Bring ${place} up to date`,
  'sync-apply': (place) => `Apply the prepared update of ${place}`,
  'sync-abort': (place) => `Drop the prepared update of ${place}`,
  'sync-rollback': (place) => `Undo the last update of ${place}`,
  compose: (place) => `Compose the changes of ${place} into commits`,
  'compose-apply': (place) => `Apply the composed commits to ${place}`,
  'compose-split': (place) => `Split commits of ${place} into a new stacked branch`,
  'compose-undo': (place) => `Undo the composed commits of ${place}`,
}

function summarizeGitAction(facts: GitApprovalFacts): string {
  const { kind, syncType, onto, autoApply, pushAfterUpdate, newBranch, baseBranch } = facts
  const place = quote(facts.placeName)
  // Without both the type and the target there is nothing exact to say, and the sentence falls
  // back to the general wording in gitActions, such as 'Bring "x" up to date'.
  const isSync = syncType !== undefined && onto !== undefined
  const sync =
    onto && (syncType === 'merge' ? `Merge ${quote(onto)} into ${place}` : `Rebase ${place} onto ${quote(onto)}`)
  // The parts are whole sentences without a full stop, since the separator supplies it between
  // them. The push is compared with true and false because undefined means that neither sentence
  // applies.
  return join(
    [
      isSync ? sync : gitActions[kind](place),
      isSync &&
        (autoApply
          ? 'It applies the result at once when the AI is confident'
          : 'It prepares the result for review before it is applied'),
      pushAfterUpdate === true && 'It pushes the applied result to an existing published upstream branch',
      pushAfterUpdate === false && 'It leaves the applied result local',
      facts.workingDirectory && "It turns the working directory's changes into commits",
      facts.inPlace && 'It rewrites the branch in place',
      newBranch &&
        `It writes the result to a new branch, ${quote(newBranch)}, ${facts.replacesOriginal ? 'in place of the original' : 'and keeps the original'}`,
      baseBranch && `The stack starts from ${quote(baseBranch)}`,
      facts.force && 'It undoes it even if Orvane reports that as unsafe',
    ],
    '. ',
  )
}

function summarizeTaskUpdate(facts: TaskUpdateFacts): string {
  const { taskName, stage, hold, until, later, name, stopsAgents = [], group, unarchive } = facts
  // For hold and later, false is a change of its own and undefined is none, so both are compared
  // strictly. A plain truth test would lose "take it off hold".
  const changes = present([
    stage && (stage === 'automatic' ? 'let git and pull requests set its stage' : `set its stage to ${stage}`),
    hold === true && `put it on hold${until ? ` ${describeHold(until)}` : ''}`,
    hold === false && 'take it off hold',
    later === true && 'set it aside for later',
    later === false && 'take it out of later',
    name && `rename it to ${quote(name)}`,
    stopsAgents.length > 0 && `stop ${counted(stopsAgents.length, 'running agent')} (${quotedList(stopsAgents)})`,
    group &&
      (group.create
        ? `create the group ${quote(group.name)} and put it there`
        : `put it in the group ${quote(group.name)}`),
    facts.ungroup && 'take it out of its group',
  ])
  // Empty when nothing changes; the checks on it below then leave out the colon or the "and",
  // which gives just 'Update task "A"'.
  const list = sentenceList.format(changes)
  if (unarchive) return `Unarchive ${task(taskName)}${list && ` and ${list}`}`
  return `Update ${task(taskName)}${list && `: ${list}`}`
}

function describeHold(until: HoldCondition): string {
  // Each condition returns, and there is no default, so the compiler complains about a missing
  // return when a condition is added without its words.
  switch (until.on) {
    case 'ci':
      return until.pr === 'any' ? 'until CI finishes on the running pull requests' : `until CI finishes on ${until.pr}`
    case 'review':
      return `until ${until.pr === 'any' ? 'any pull request' : until.pr} gets a review`
    case 'pr-closed':
      return `until ${until.pr === 'any' ? 'a pull request' : until.pr} is merged or closed`
    case 'task-done':
      return `until ${task(until.task)} is done`
    case 'time':
      return `until ${until.at}`
  }
}

function summarizeTaskArchive({ taskName, cleanup, worktrees = [], stopsSessions = [] }: TaskArchiveFacts): string {
  // Worktrees are named only when the cleanup is asked for as well; without it the sentence
  // doesn't mention them.
  const deletes = cleanup && worktrees.length > 0
  // Joined with nothing between, so each part brings its own leading space or punctuation.
  return join(
    [
      `Archive ${task(taskName)}`,
      deletes && ` and delete ${plural(worktrees, 'its worktree', 'its worktrees')} ${quotedList(worktrees)}`,
      stopsSessions.length > 0 &&
        `. This stops ${plural(stopsSessions, 'session', 'sessions')} ${quotedList(stopsSessions)}`,
    ],
    '',
  )
}

function summarizeTaskFamily(facts: TaskFamilyFacts): string {
  const { taskName, adopterName, adopterKind, family, adopterSide, targetSide, staysInFamily } = facts
  const adopter = `${adopterKind === 'task' ? 'task' : 'chat'} ${quote(adopterName)}`
  // Each side lists some tasks by name and counts the rest in "more". Two sides with one name and
  // one more each make 1 + 1 + 1 + 1 = 4 other tasks.
  const others = [adopterSide, targetSide].reduce((sum, { names, more }) => sum + names.length + more, 0)
  return join(
    [
      family
        ? `Adopt ${task(taskName)} into the family of ${adopter}`
        : `Drop ${task(taskName)} from the family of ${adopter}`,
      others > 0 && `, which ${family ? 'joins' : 'parts'} ${counted(others, 'other task')}`,
      staysInFamily && '; it stays in the family through another link',
    ],
    '',
  )
}

function summarizeSessionStart(facts: SessionStartFacts): string {
  const { agentName, mode, modeName, defaultMode, starterMode, accountName, newPlace } = facts
  const on = `on ${task(facts.taskName)}`
  // A mode that was asked for comes first; without one, the starting session's mode is told if its
  // name is known. The default mode overrides both below.
  const inMode = mode
    ? `in ${mode} mode ${on}`
    : `${on}${modeName ? ` in the starting session's own mode, ${modeName}` : ''}`
  const branch = newPlace?.branchName ? ` on branch ${quote(newPlace.branchName)}` : ''
  // The default mode also drops the comparison with the starting session's mode, and says instead
  // that the permissions are unknown.
  return join(
    [
      `Start ${agentName} ${defaultMode ? `on its default mode ${on}` : inMode}`,
      facts.outsideFamily && ", outside the starting session's family; approving joins the two families",
      !defaultMode && starterMode !== null && `, above the starting session's ${starterMode} mode`,
      accountName && `, on account ${quote(accountName)}`,
      newPlace && `. It first creates a worktree in ${quote(newPlace.repoName)}${branch}`,
      defaultMode && '. Its permissions are unknown, so they are treated as the most permissive',
      facts.writesInPlan && '. It can still write files in its worktree in plan mode.',
    ],
    '',
  )
}

/** The work that would go with a worktree, each kind of it behind the prefix. */
export function describeLostWork(loss: WorktreeLoss, prefix = ''): string[] {
  // The defaults stand in for undefined only. A null gets through and means that the number
  // couldn't be found out, which is told as a suspicion, while 0 and undefined add no phrase.
  const { uncommittedFiles = 0, unmergedCommits = 0, unreachableCommits = 0 } = loss
  return [
    uncommittedFiles === null
      ? 'any uncommitted work Orvane could not read'
      : uncommittedFiles > 0 && counted(uncommittedFiles, 'uncommitted file'),
    unmergedCommits === null
      ? 'possibly some unmerged commits'
      : unmergedCommits > 0 && counted(unmergedCommits, 'unmerged commit'),
    unreachableCommits === null
      ? 'possibly some commits no branch reaches'
      : unreachableCommits > 0 && `${counted(unreachableCommits, 'commit')} no branch reaches`,
  ].flatMap((item) => (item ? [prefix + item] : []))
}
