import type { SessionRecord } from '#common/session/record.ts'
import { folderIdOfWorktreeId } from '#common/terminal/calls.ts'
import type { ComposerDraft } from '#ui/foundation/drafts/composer-draft.ts'
import { beginDraft, openDraftTab, readStoredTabLayout } from '#ui/foundation/drafts/draft-tabs.ts'
import { keyOf } from '#ui/foundation/drafts/local-drafts.ts'
import { taskDrafts } from '#ui/foundation/drafts/task-drafts.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { sessionDrafts } from '#ui/session/composer/drafts/session-drafts.ts'
import type { StartingAgent } from '#ui/session/workspace/launch/starting-agent.ts'
import { picksToGoOnWith } from '#ui/session/workspace/sources/new-session-from-source.ts'
import type { SessionTarget, SourceBoundary } from '#ui/session/view/session-pane.ts'
import { withDraftAgent } from '#ui/tasks/composer/session-draft/draft-agent.ts'
import { draftStarts } from '#ui/work/composer/draft-starts.ts'
import { worktreeKeyOf } from '#ui/session/composer/drafts/start-from-draft.ts'
import { isWorthKeeping } from '#ui/tasks/composer/session-draft/use-discard-draft.tsx'
import { previewIdOf } from '#ui/work/tasks/preview-ids.ts'

const previewOf = (taskId: string, draftId: string) =>
  previewIdOf({ kind: 'draft', taskId, ...(draftId && { draftId }) })

/**
 * The composer for the next session, by its preview id. What was begun and is on no tab comes first, so that asking again
 * and again leads through everything that was written, and then to an empty one.
 */
export function nextDraftPreview(
  taskId: string,
  startingAgent: StartingAgent,
  isOpen: (previewId: string) => boolean,
  workdirKey?: string,
): string {
  // Also those that were begun on another device.
  const ids = ['', ...new Set([...readStoredTabLayout(taskId).ids, ...taskDrafts.local.indexIds(taskId)])]
  const isBegun = (draftId: string) => {
    const draft = taskDrafts.local.read(keyOf({ taskId, draftId }))
    return draft !== undefined && isWorthKeeping(draft)
  }
  // In one whose session is starting already, the person would write to that one.
  const isFree = (draftId: string) =>
    !isOpen(previewOf(taskId, draftId)) && !draftStarts.isUnderWay({ taskId, draftId })
  const free = ids.filter(isFree)
  const [shown, ...others] = ids.filter((draftId) => isOpen(previewOf(taskId, draftId)))
  // Where each draft takes the place of the one before, those above it had their turn.
  const turn = shown !== undefined && others.length === 0 && isBegun(shown) ? ids.indexOf(shown) : -1
  // Whoever names a place wants a session there, and not the one that was begun for another.
  const begun = workdirKey === undefined ? free.find((id) => isBegun(id) && ids.indexOf(id) > turn) : undefined
  const draftId = begun ?? (free.includes('') && !isBegun('') ? '' : crypto.randomUUID())
  const ref = { taskId, draftId }
  if (draftId !== '') openDraftTab(taskId, draftId, workdirKey, startingAgent)
  else if (!hasPlace(taskDrafts.local.read(keyOf(ref)))) beginDraft(ref, workdirKey, startingAgent)
  else if (workdirKey !== undefined) {
    taskDrafts.update(ref, ({ branchTarget: _earlier, ...draft }) => ({ ...draft, workdirKey }))
  }
  return previewOf(taskId, draftId)
}

const hasPlace = (draft: ComposerDraft | undefined) =>
  draft?.workdirKey !== undefined || draft?.branchTarget !== undefined

/** Where a session of the task works, as the places of drafts are called. */
const workdirKeyOf = (taskId: string, worktreeId: string): string =>
  worktreeId === '' ? 'task-folder' : worktreeKeyOf(taskId, folderIdOfWorktreeId(worktreeId) ?? worktreeId)

/** A composer for a session that goes on from another one where that one works, with what was written there. */
export function continuationDraftPreview(
  taskId: string,
  source: SessionRecord,
  target?: SessionTarget,
  boundary?: SourceBoundary,
): string {
  const draftId = crypto.randomUUID()
  const own = sessionDrafts.draftOf(source.id)
  const { text, attachments } = own.read()
  const { strategy } = target ?? source
  const agent = picksToGoOnWith(source, target)
  openDraftTab(taskId, draftId, workdirKeyOf(taskId, source.worktreeId), 'default')
  taskDrafts.update({ taskId, draftId }, (draft) => ({
    ...withDraftAgent(draft, { agent, agentChosen: true, strategy: strategy ?? draft.strategy }),
    text,
    attachments,
    source: {
      sessionId: source.id,
      title: source.label,
      include: true,
      adapterId: source.adapterId,
      ...(boundary && { boundary }),
    },
  }))
  // What was written goes along, once it can't be lost any more.
  const moved = taskDrafts.local.save().then(() => {
    if (own.read().text === text) own.clear()
  })
  logFailure('moving what was written to another session', moved)
  return previewOf(taskId, draftId)
}
