/*
 * Chooses what to tell a person about a link from how its target was resolved, and which action to
 * offer with it. `deepLinkNotice` branches on the target and asks smaller functions in turn; each
 * answers undefined when it has no objection, and `??` takes the first notice. Undefined at the
 * end means that nothing here stands in the way of the link. The texts are message keys with
 * values, so whoever shows a notice has to format them.
 */
import type {
  AgentSessionResolution,
  DeepLinkResolution,
  IntentOf,
  LinkedItem,
  ResolutionOf,
  TaskResolution,
  WorktreeResolution,
} from '#common/links/deep-link.ts'
import { isProviderId, providerNames, type ProviderId } from '#common/providers/provider-ids.ts'
import type { MessageKey } from '#contract/messages/english.ts'
import type { MessageValues } from '#contract/messages/format-message.ts'
import type { AgentSessionCreation } from './session-import.ts'

export type DeepLinkNoticeAction =
  | { kind: 'open-task'; taskId: string }
  | { kind: 'open-on-this-computer'; url: string }
  | { kind: 'turn-on-detection' }
  | { kind: 'connect-provider'; provider: ProviderId }
  | { kind: 'start-task'; intent: IntentOf<'task-new'> }

export interface NoticeText {
  key: MessageKey
  params?: MessageValues | undefined
}

export interface DeepLinkNotice {
  title: NoticeText
  detail?: NoticeText
  /** All of it as one sentence. */
  sentence: NoticeText
  action?: DeepLinkNoticeAction
}

/** `url`, `kind` and `provider` are those of the item that the link names. */
export interface NoticeContext extends LinkedItem {
  resolved: DeepLinkResolution
  /** The link itself. */
  appUrl: string
  /** The window works on another machine's back end. */
  remote: boolean
  /**
   * Matters only for an agent session that is tracked or discovered, and only when
   * `agentSessionCreation` gave no notice.
   */
  offHost: boolean
  agentSessionCreation: AgentSessionCreation
  /**
   * Keeps quiet about an unknown repository; an ambiguous one is still reported.
   */
  cloneSeeded: boolean
  /** Missing while they aren't known. */
  connectedProviderIds: ReadonlySet<string> | undefined
}

/**
 * Picks the names out of the message keys that end in this part:
 * `deepLink.notice.repoMissing.detail` gives `repoMissing`. A name whose text doesn't exist thus
 * fails to compile.
 */
type NameWith<Part extends string, Key = MessageKey> = Key extends `deepLink.notice.${infer Name}.${Part}`
  ? Name
  : never

const brief = (name: NameWith<'sentence'>, params?: MessageValues): DeepLinkNotice => ({
  title: { key: `deepLink.notice.${name}.title`, params },
  sentence: { key: `deepLink.notice.${name}.sentence`, params },
})

/**
 * The values go to title and sentence only, so a detail text can't use any.
 */
const detailed = (name: NameWith<'detail'>, params?: MessageValues): DeepLinkNotice => ({
  ...brief(name, params),
  detail: { key: `deepLink.notice.${name}.detail` },
})

export function deepLinkTaskId(resolved: DeepLinkResolution): string | undefined {
  if (resolved.target === 'task-new') return undefined
  // A `session-new` link is resolved to a task and a worktree; its task is the one that counts
  // here.
  const found = 'task' in resolved ? resolved.task : 'note' in resolved ? resolved.note : resolved.session
  return found.status === 'known' ? (found.taskId ?? undefined) : undefined
}

/** What the person is told when a link can't simply be opened. */
export function deepLinkNotice(context: NoticeContext): DeepLinkNotice | undefined {
  const { resolved, remote, appUrl } = context
  // Asked before the ordinary session and note notices, as what the other machine doesn't know may
  // exist on this one. Only `unknown` counts, so an absent or deleted target keeps its own text.
  const elsewhere = (status: string): DeepLinkNotice | undefined =>
    remote && status === 'unknown'
      ? { ...detailed('notOnRemote'), action: { kind: 'open-on-this-computer', url: appUrl } }
      : undefined
  switch (resolved.target) {
    // One notice at a time: a task that exists already comes first, then the repository, then the
    // provider.
    case 'task-new':
      return (
        existingTaskNotice(resolved) ?? repoNotice(context, resolved) ?? providerNotConnectedNotice(context, resolved)
      )
    case 'task-open':
      return taskStatusNotice(context, resolved.task)
    case 'session-new':
      // The worktree is looked at only once the task is known.
      return taskStatusNotice(context, resolved.task) ?? worktreeStatusNotice(resolved.worktree)
    case 'session-open':
      return elsewhere(resolved.session.status) ?? sessionStatusNotice(resolved.session.status)
    case 'session-agent':
      return elsewhere(resolved.session.status) ?? sessionAgentNotice(context, resolved.session)
    case 'note-open': {
      const { status } = resolved.note
      return (
        elsewhere(status) ??
        (status === 'known' ? undefined : brief(status === 'deleted' ? 'noteDeleted' : 'noteNotFound'))
      )
    }
  }
}

function sessionStatusNotice(status: 'known' | 'unbound' | 'unknown' | 'absent') {
  if (status === 'known') return undefined
  return status === 'unbound'
    ? detailed('sessionUnbound')
    : brief(status === 'absent' ? 'sessionAbsent' : 'sessionNotFound')
}

function sessionAgentNotice(
  { agentSessionCreation: creation, offHost }: NoticeContext,
  { status }: AgentSessionResolution,
): DeepLinkNotice | undefined {
  if (status === 'detection-off') return { ...detailed('sessionDetectionOff'), action: { kind: 'turn-on-detection' } }
  // Any status but these two is worded as for other sessions; the checks below concern sessions
  // that were found.
  if (status !== 'tracked' && status !== 'discovered') return sessionStatusNotice(status)
  if (creation === 'queued') return detailed('sessionQueued')
  if (creation === 'tasks-unavailable') return detailed('sessionTasksUnavailable')
  return offHost ? detailed('sessionOffHost') : undefined
}

function taskStatusNotice({ url, kind, provider }: NoticeContext, task: TaskResolution): DeepLinkNotice | undefined {
  if (task.status === 'known') return undefined
  if (task.status === 'ambiguous') return detailed('taskAmbiguous', { count: task.taskIds.length })
  if (task.status === 'absent') return brief('taskAbsent')
  // Without an item's address there is nothing to start a task from, so no action is offered.
  if (!url) return detailed('taskNotFound')
  return {
    ...detailed('taskNotFound'),
    title: { key: 'deepLink.notice.taskNotFound.titleForItem' },
    action: {
      kind: 'start-task',
      intent: { target: 'task-new', url, ...(kind && { kind }), ...(provider && { provider }) },
    },
  }
}

function worktreeStatusNotice({ status }: WorktreeResolution) {
  return status === 'known' ? undefined : detailed(status === 'ambiguous' ? 'worktreeAmbiguous' : 'worktreeMissing')
}

/**
 * Only the first of the existing tasks is offered; an empty list gives no notice.
 */
function existingTaskNotice({ existingTaskIds: [taskId] }: ResolutionOf<'task-new'>): DeepLinkNotice | undefined {
  return taskId ? { ...brief('taskExists'), action: { kind: 'open-task', taskId } } : undefined
}

function repoNotice({ cloneSeeded }: NoticeContext, { repo }: ResolutionOf<'task-new'>): DeepLinkNotice | undefined {
  if (repo.status === 'ambiguous') return detailed('repoAmbiguous')
  if (repo.status !== 'unknown' || cloneSeeded) return undefined
  const notice = detailed('repoMissing')
  // The title names the repository only when both halves of `owner/name` are there.
  if (!repo.owner || !repo.name) return notice
  return {
    ...notice,
    title: { key: 'deepLink.notice.repoMissing.titleNamed', params: { repo: `${repo.owner}/${repo.name}` } },
  }
}

function providerNotConnectedNotice(
  context: NoticeContext,
  { link }: ResolutionOf<'task-new'>,
): DeepLinkNotice | undefined {
  const provider = link?.provider ?? context.provider
  // While the connected providers aren't known, the lookup gives undefined, which isn't `false`,
  // so nobody is told to connect too early. Only a set that lacks the provider gets past this
  // line.
  if (!isProviderId(provider) || context.connectedProviderIds?.has(provider) !== false) return undefined
  const notice = detailed('providerNotConnected', { provider: providerNames[provider] })
  return { ...notice, action: { kind: 'connect-provider', provider } }
}
