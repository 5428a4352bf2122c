/*
 * Turns sessions into the rows that agents read, for running sessions and for stopped ones. A
 * caller first builds one context, which loads relations, approvals, limit holds and repository
 * names once, and then passes it to the row function for each session. Both row functions share
 * the head, the effort and the place. The short form is the common part, and the full form adds
 * the place and the start details, plus the mode for running sessions.
 */
import type { ModelCatalog } from '#common/agents/capabilities.ts'
import { entityLink } from '#common/links/entity-link.ts'
import { isStartRole } from '#common/records/session-origin.ts'
import { agentStateWord, isUnread, sessionWaitingKind } from '#common/session/activity.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import { folderIdOfWorktreeId } from '#common/terminal/calls.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { levelOfMode, levelsOf } from '#backend/agents/launch/caps/levels.ts'
import { findEffortOption } from '#backend/agents/launch/caps/target-effort.ts'
import { foldModeConfigOverride } from '#backend/agents/launch/launch-overrides.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { ResolvedFamily } from '#backend/tools/family/family.ts'
import { timeText } from '#backend/tools/text/time-text.ts'
import { typedId } from '#backend/tools/text/tool-ids.ts'
import { readRepoNames, worktreePlaceName } from '../creation/place-names.ts'

type Detail = 'short' | 'full'
/**
 * The fields that a running record and a stored one have in common, so that the helpers below can
 * serve both.
 */
type RowSource = Pick<SessionRecord | SessionMetadata, 'id' | 'adapterId' | 'accountId' | 'taskId' | 'worktreeId'>

export type SessionRowContext = ReturnType<typeof buildSessionRowContext>

/**
 * Gathers what the session rows of one answer share. Names are looked up only for these rows, since a page holds few of
 * the tasks.
 */
export function buildSessionRowContext(
  db: AppDatabase,
  adapters: ReadonlyMap<string, AgentAdapter>,
  callerSessionId: string,
  family: Pick<ResolvedFamily, 'sessionIds'>,
  catalogFor: (agentId: string, accountId: string | null) => ModelCatalog | undefined,
) {
  const relations = db.sessionRelationships.listFor(callerSessionId).map(({ record, otherId }) => {
    const { creatorId, fromId, kind, reason } = record
    // A relation without a creator is a fork, and fromId tells which side is the source: when it
    // is the caller, the other session was forked from it. With a creator, the question is who
    // started whom.
    if (!creatorId)
      return [otherId, { relation: fromId === callerSessionId ? 'forked-from-you' : 'you-forked-from' }] as const
    const relation = creatorId === callerSessionId ? 'started-by-you' : 'started-you'
    return [otherId, { relation, role: isStartRole(kind) ? kind : undefined, reason: reason ?? undefined }] as const
  })
  // Rows with the same account and agent share one catalog lookup. An undefined result is stored
  // too, so a missing catalog isn't asked for again within this answer.
  const catalogs = new Map<string, ModelCatalog | undefined>()
  const repoNames = readRepoNames(db)

  return {
    db,
    adapters,
    callerSessionId,
    family,
    relations: new Map<string, { relation: string; role?: string; reason?: string }>(relations),
    cliAccountIds: new Map(
      db.listAccountRows().flatMap(({ id, baseAdapterId, isCli }) => (isCli ? [[baseAdapterId, id]] : [])),
    ),
    // Reversed, so that each requester keeps its first.
    pendingApprovals: new Map(
      db
        .listApprovals({ status: 'pending' })
        .map(({ id, requesterSessionId }) => [requesterSessionId, id] as const)
        .reverse(),
    ),
    limitHolds: readLimitHolds(db),
    // A session without an account still gets a key of its own, since null becomes part of the
    // text: agent "x" gives "null/x".
    catalogOf: ({ adapterId, accountId }: RowSource) =>
      catalogs.getOrInsertComputed(`${accountId}/${adapterId}`, () => catalogFor(adapterId, accountId)),
    // The worktreeId of a session can stand for a folder, so that is tried first. When neither a
    // folder nor a worktree with a named repository is found, the row simply has no place fields.
    placeOf({ worktreeId }: RowSource) {
      const folder = db.getFsResource(folderIdOfWorktreeId(worktreeId) ?? '')
      if (folder) return { placeId: typedId('folder', folder.id), placeName: folder.name }
      const worktree = db.getWorktree(worktreeId)
      const repoName = worktree && repoNames.get(worktree.repoId)
      return repoName
        ? { placeId: typedId('worktree', worktreeId), placeName: worktreePlaceName(repoName, worktree.branch) }
        : {}
    },
  }
}

/** Until when sessions wait for the reset of a usage limit, by session id. */
export function readLimitHolds(db: AppDatabase) {
  const ownOnly = db.listSessionsHeldOnlyByLimitContinue()
  // The later entries of a Map replace earlier ones with the same key. A session in both lists is
  // therefore shown with its quota hold, not its reset wait.
  return new Map([
    ...db
      .getSessionResetWaits()
      .map(({ sessionId, cutoff }) => [sessionId, holdOf(cutoff.continueAtReset?.releaseAt, true)] as const),
    ...db
      .getQuotaHeldSessions()
      .map(({ sessionId, releaseAt }) => [sessionId, holdOf(releaseAt, ownOnly.has(sessionId))] as const),
  ])
}

/**
 * The wait of one session. `continues` says that no prompt waits, and that Orvane only tells the agent to go on after
 * the reset.
 */
const holdOf = (releaseAt: number | null | undefined, continues: boolean) => ({
  until: timeText(releaseAt) ?? 'unknown',
  ...(continues && { continues }),
})

function headOf(session: RowSource, name: string, { db, cliAccountIds }: SessionRowContext) {
  const { id, taskId, adapterId } = session
  // A session that records no account is shown with the CLI account of its agent, if there is one.
  const accountId = session.accountId ?? cliAccountIds.get(adapterId)
  return {
    id: typedId('session', id),
    url: entityLink('session', id),
    name,
    ...(taskId && { taskId: typedId('task', taskId), taskName: db.getTaskName(taskId) }),
    agentId: adapterId,
    accountId: accountId && typedId('account', accountId),
  }
}

/**
 * Finds which option of the catalog means effort for the chosen model, then reads the value that
 * the overrides give it. The result is undefined when the agent is unknown, has no catalog or has
 * no such option.
 */
function effortOf(session: RowSource, overrides: LaunchOverrides | undefined, context: SessionRowContext) {
  const catalog = context.adapters.has(session.adapterId) ? context.catalogOf(session) : undefined
  const option = catalog && findEffortOption(catalog, overrides?.modelId ?? null)
  // The later spread wins, so a value in configOverrides replaces one for the same option in
  // launchConfigOverrides.
  return option && { ...overrides?.launchConfigOverrides, ...overrides?.configOverrides }[option.id]
}

export function liveSessionRow(record: SessionRecord, context: SessionRowContext, detail: Detail) {
  const { id, adapterId, configOptions } = record
  // The record of a running chat carries its choices as options, that of a terminal not at all.
  const overrides = context.db.getSessionMetadata(id)?.overrides ?? record.overrides
  // What the running session reports goes before the overrides, which only tell what was asked
  // for.
  const chosen = (category: string) => configOptions?.find((option) => option.category === category)?.currentValue
  const state = agentStateWord(record)
  // The relation belongs in both forms of the row, while the role and reason in the rest are added
  // only to the full one.
  const { relation, ...start } = context.relations.get(id) ?? {}
  const request = state === 'waiting' ? sessionWaitingKind(record) : undefined
  const approvalId = context.pendingApprovals.get(id)
  // For waitingOn, the session's own request goes before a pending approval. The approval doesn't
  // depend on the state, so a session that isn't waiting can still show one.
  const short = {
    ...headOf(record, record.label, context),
    modelId: chosen('model') ?? overrides?.modelId,
    effort: chosen('thought_level') ?? effortOf(record, overrides, context),
    state,
    activityUnconfirmed: record.activityUnconfirmed,
    unread: isUnread(record) || undefined,
    waitingOn: request
      ? { kind: request.kind, ref: request.requestId && typedId('request', request.requestId) }
      : approvalId && { kind: 'approval', ref: typedId('approval', approvalId) },
    heldForUsageLimit: context.limitHolds.get(id),
    lastActiveAt: record.lastActiveAt,
    relation: id === context.callerSessionId ? 'self' : relation,
    family: context.family.sessionIds.has(id) || undefined,
    error: state === 'errored' ? record.lastError?.message : undefined,
  }
  // Leaves before the mode and place are worked out, which saves those lookups for each row of a
  // short list.
  if (detail === 'short') return short

  const adapter = context.adapters.get(adapterId)
  // The mode that the session reports is preferred. Otherwise it is derived from the overrides,
  // which takes a known adapter.
  const modeId = record.currentModeId ?? (adapter && foldModeConfigOverride(adapter, overrides ?? {}).modeId)
  // Levels depend on how the session runs, and one with a terminal counts as a terminal whatever
  // its strategy says.
  const levels = adapter && levelsOf(adapter, record.terminalId ? 'terminal' : record.strategy)
  const mode = modeId && { id: modeId, level: levelOfMode(levels, modeId) ?? undefined }
  return { ...short, mode, ...context.placeOf(record), external: record.external, ...start }
}

/**
 * A stopped session has no live options, so its model and effort come from the stored overrides
 * alone. It also has no waiting, unread or error fields.
 */
export function stoppedSessionRow(stored: SessionMetadata, context: SessionRowContext, detail: Detail) {
  const { id, adapterId, overrides } = stored
  const { relation, ...start } = context.relations.get(id) ?? {}
  // An empty label is passed over like a missing one. The agent's name comes next, and its id when
  // the adapter is no longer known.
  const name = stored.customLabel || stored.label || (context.adapters.get(adapterId)?.name ?? adapterId)
  return {
    ...headOf(stored, name, context),
    modelId: overrides?.modelId,
    effort: effortOf(stored, overrides, context),
    state: 'stopped',
    lastActiveAt: stored.lastActiveAt,
    relation,
    family: context.family.sessionIds.has(id) || undefined,
    ...(detail === 'full' && { ...context.placeOf(stored), ...start, archived: true }),
  }
}
