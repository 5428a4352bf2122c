/*
 * Carries out a drop of one or several cards: applyDrop turns each card into a stage change,
 * archiving, restore, read mark, star or group change, and in the end speaks one sentence about
 * it. Before a request is answered, the place or stage asked for is held in two sets of pending
 * entries, published as page values for the board to show; the answer then settles or rolls back
 * the entry. Cards of one drop share batched requests, while a generation counter per task stops
 * an earlier drop from going on after a later one. The hook creates this machinery once per
 * mounted component, feeds it the current options and requests through getters, and has it compare
 * its entries with the tasks whenever the rows change.
 */
import { useEffect, useState } from 'react'
import type { BucketContext } from '#common/attention/task-rows.ts'
import type { OrderAnchor } from '#common/tasks/organising.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import { useMarkSessionRead, useMarkSessionUnread } from '#ui/session/view/actions/seen.ts'
import { hasUnreadReply } from '#ui/session/view/status/session-facts.ts'
import { useSetTaskStarred, useUnarchiveTask } from '#ui/work/tasks/tasks.ts'
import { useSetTaskGroup } from '#ui/dashboard/menus/groups/group-changes.ts'
import { dashboardRows, useDashboardRows } from '#ui/tasks/rows/dashboard-rows.ts'
import type { DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'
import type { StageRequest } from '#ui/work/tasks/stage-request.ts'
import { stageAnnouncement, useSendTaskStage } from '#ui/tasks/stages/use-send-task-stage.ts'
import { dashboardDragStore } from '../gesture/drag-store.ts'
import { cardFacts } from '../rules/card-facts.ts'
import type { PlacedDrop } from '../rules/drag-plan.ts'
import { cardBelongsToSection, type CardDrop, type DropView } from '../rules/drop-rules.ts'
import { decideStageMove, reopenDecision, type StageDecision, type StageTarget } from '../rules/stage-moves.ts'
import { createBatch } from './batch.ts'
import { bounceCard } from './bounce-card.ts'
import { manyDropAnnouncement, type DropTargetName } from './many-drop-announcement.ts'
import { pendingPlacements, pendingStages, withPendingStage } from './pending-drops.ts'
import { createPendingEntries } from './pending-entries.ts'
import { decideAfterRestore, restoredRow } from './restored-task.ts'

export type DropVia = 'pointer' | 'touch' | 'keyboard'

export interface DropEffectsOptions {
  view: DropView
  context: BucketContext
  /** Asks what becomes of the worktrees. Answers whether the tasks were archived. */
  archive: (rows: readonly DashboardTaskRow[]) => Promise<boolean>
  /** Puts tasks next to another one of a section. Answers what to say of it. */
  placeByHand: (taskIds: readonly string[], sectionKey: string, anchor: OrderAnchor) => Promise<string | null>
}

/**
 * One gesture, however many cards it carried. With an order, key names the section in which the
 * cards are put beside the anchor; focus and locate are handed on unchanged to the reveal of the
 * first card.
 */
export interface DropRequest {
  drops: readonly PlacedDrop[]
  /** How many of the dragged cards the target doesn't take. */
  refused: number
  via: DropVia
  key: string
  /**
   * Needed for the joint sentence about several cards. With null, only the text about their manual
   * place can be spoken; a single card speaks its own text anyway.
   */
  target: DropTargetName | null
  order: OrderAnchor | null
  locate: boolean
  focus: boolean
}

export interface DropEffects {
  drop: (request: DropRequest) => void
  /** False while a task is being archived or restored. */
  canMove: (taskId: string) => boolean
}

/** What has become of one card. `text`: what to say of it; null when nothing was done, or nothing is to be said. */
interface Outcome {
  isMoved: boolean
  text: string | null
}
/**
 * Shared by all paths on which nothing was done. The null text leaves the card out of what is
 * announced.
 */
const failed: Outcome = { isMoved: false, text: null }

/** Carries out what was dropped. Each card shows at once what was asked for, and goes back when that fails. */
export function useDropEffects(options: DropEffectsOptions): DropEffects {
  const t = useTranslation()
  const latest = useLatest({ ...options, t })
  // The hooks have to run on each render, but a drop outlives renders. It reads the current
  // functions through a getter whenever it sends something.
  const requests = useLatest({
    sendStages: useSendTaskStage(),
    setGroup: useSetTaskGroup(),
    star: useSetTaskStarred().mutateAsync,
    restore: useUnarchiveTask().mutateAsync,
    markRead: useMarkSessionRead().mutateAsync,
    markUnread: useMarkSessionUnread().mutateAsync,
  })
  // The initializer runs once, so pending entries, generations and in-flight tasks survive
  // re-rendering. Creating them anew would orphan the tokens of drops still under way.
  const [effects] = useState(() =>
    createDropEffects({
      options: () => latest.current,
      requests: () => requests.current,
    }),
  )
  const rows = useDashboardRows()
  useEffect(() => effects.observe(), [effects, rows])
  // The returned function is the cleanup, so dispose runs when the component goes, not when the
  // effect starts.
  useEffect(() => effects.dispose, [effects])
  return effects
}

/**
 * One card's part in a joint stage request. onSend runs when the request is really sent, which is
 * later than the drop if a person is asked first.
 */
interface StageSend {
  request: StageRequest
  title: string
  onSend: () => void
}

interface Parts {
  options: () => DropEffectsOptions & { t: Translator }
  requests: () => {
    sendStages: ReturnType<typeof useSendTaskStage>
    setGroup: ReturnType<typeof useSetTaskGroup>
    star: (change: { taskId: string; starred: boolean }) => Promise<unknown>
    restore: (change: { taskId: string }) => Promise<unknown>
    markRead: (change: { sessionId: string }) => Promise<unknown>
    markUnread: (change: { sessionId: string }) => Promise<unknown>
  }
}

/** Whether a request was done. Each tells of its own failure. */
const succeeds = (request: Promise<unknown>): Promise<boolean> =>
  request.then(
    () => true,
    () => false,
  )

function createDropEffects({ options, requests }: Parts): DropEffects & { observe: () => void; dispose: () => void } {
  const stages = createPendingEntries<StageTarget>(pendingStages.set)
  const placements = createPendingEntries<string>(pendingPlacements.set)
  /** Tasks that are being archived or restored. */
  const inFlight = new Set<string>()
  /** How often each task was dropped: what an earlier drop has left to do is void then. */
  const generations = new Map<string, number>()

  // The task as the back end tells it, without pending stages. Confirmation must use this one:
  // compared with the shown row, a pending stage would confirm itself.
  const rawRow = (taskId: string) => dashboardRows.read()?.find(({ id }) => id === taskId)
  // The task as the person sees it. A second drop is decided from the stage that the first one has
  // asked for, even while that is unanswered.
  const shownRow = (taskId: string) => {
    const row = rawRow(taskId)
    return row && withPendingStage(row, pendingStages.read().get(taskId), Date.now())
  }

  /** Drops what the tasks say themselves by now. */
  function observe(): void {
    const { context, view } = options()
    const now = Date.now()
    // Only settled entries can go here; an unanswered one stays even if the task happens to match.
    // A task that has vanished counts as confirmed, since nothing is left to show.
    stages.clearConfirmed((taskId, stage) => {
      const row = rawRow(taskId)
      return !row || row.stage === stage
    })
    placements.clearConfirmed((taskId, key) => {
      const row = rawRow(taskId)
      return !row || cardBelongsToSection(key, cardFacts(row, now, context), view)
    })
  }

  /** Shows a card where it goes, until that is settled or called off. */
  function hold(taskId: string, stage: StageTarget | null, placement: string | null, expires = true) {
    // Stage and placement are held apart, each under its own token, and null holds nothing.
    // Without expiry no timer runs before the answer, so the caller has to settle or roll back.
    const stageToken = stage === null ? null : stages.hold(taskId, stage, expires)
    const placeToken = placement === null ? null : placements.hold(taskId, placement, expires)
    // Both calls do nothing for a token that a later drop of the same task has replaced, so a late
    // answer can't disturb the newer entry.
    const each = (name: 'settle' | 'rollBack') => () => {
      if (stageToken) stages[name](taskId, stageToken)
      if (placeToken) placements[name](taskId, placeToken)
      // The rows may have changed before the answer came. Without this look the entry would wait
      // for the next change of rows or for its timer.
      observe()
    }
    return { settle: each('settle'), rollBack: each('rollBack') }
  }

  const unreadOf = ({ sessions }: DashboardTaskRow) => sessions.filter(hasUnreadReply)
  // Answers true for a card without unread replies, and false as soon as one of its sessions
  // fails.
  const markCardRead = (row: DashboardTaskRow): Promise<boolean> =>
    succeeds(Promise.all(unreadOf(row).map(({ id }) => requests().markRead({ sessionId: id }))))

  /** What the cards of one drop do together. */
  function createSharedRequests() {
    return {
      sendStage: createBatch<StageSend, boolean>(
        (changes) =>
          requests().sendStages(changes, {
            announces: false,
            onSend: () => changes.forEach(({ onSend }) => onSend()),
          }),
        false,
      ),
      archive: createBatch<DashboardTaskRow, boolean>(async (rows) => {
        // The person answers once for all cards, so each gets the same result.
        const isDone = await options().archive(rows)
        return rows.map(() => isDone)
      }, false),
      /** All cards of a drop go into the same group. */
      file: createBatch<{ row: DashboardTaskRow; groupId: string | null }, Outcome>(async (changes) => {
        // The sentence comes through the speak callback instead of being announced there. Each
        // card gets the same text, but applyDrop uses it only when a card was dropped alone.
        let text: string | null = null
        const isMoved = await requests().setGroup({
          taskIds: changes.map(({ row }) => row.id),
          titles: changes.map(({ row }) => row.title),
          groupId: changes[0]!.groupId,
          speak: (said) => void (text = said),
        })
        return changes.map(() => ({ isMoved, text }))
      }, failed),
    }
  }

  interface Step extends ReturnType<typeof createSharedRequests> {
    /** From the keyboard, or one of several: the card doesn't show that nothing came of it. */
    isQuiet: boolean
    revealDropped: (taskId: string) => void
    isCurrent: () => boolean
  }

  // For a card on which nothing was done. The bounce shows this on the card itself, and is left
  // out for quiet steps.
  const refuse = (taskId: string, { isQuiet }: Step): Outcome => {
    if (!isQuiet) bounceCard(taskId)
    return failed
  }

  async function applyStageDecision(
    row: DashboardTaskRow,
    decision: StageDecision,
    drop: CardDrop,
    step: Step,
  ): Promise<Outcome> {
    const { t } = options()
    const { id, title } = row
    // Read from the row before anything is sent, because the rows may change while the request is
    // on its way.
    const isReadOwed = drop.alsoMarkRead && unreadOf(row).length > 0
    switch (decision.kind) {
      case 'none':
        // The stage needs no change, but the drop may still owe a read mark. Only when neither
        // applies is the card refused.
        return isReadOwed ? readCard(row, drop, step) : refuse(id, step)
      case 'pick': {
        const { request } = decision
        // The stage to show meanwhile. A request that names none falls back to what the task's
        // work shows: with no stage and no evidence, the card stands under 'exploration'.
        const stage = request.stage ?? row.stageEvidence ?? 'exploration'
        // Setting a task aside for later may first put a question to the person, so that entry
        // must not run out while the question is open.
        const pending = hold(id, stage, drop.placement, request.stage !== 'later')
        step.revealDropped(id)
        const onSend = () => {
          // Who calls it off has read nothing.
          if (isReadOwed) void markCardRead(row)
        }
        if (!(await step.sendStage({ request, title, onSend }))) {
          pending.rollBack()
          return failed
        }
        pending.settle()
        const text = stageAnnouncement(request, title, [], t)
        return { isMoved: true, text }
      }
      case 'archive': {
        // Held without expiry, as the person may take any time over the question about worktrees.
        // Until the answer, the in-flight mark keeps the card from being dropped again.
        const pending = hold(id, 'archived', drop.placement, false)
        inFlight.add(id)
        const isDone = await step.archive(row)
        inFlight.delete(id)
        if (!isDone) {
          pending.rollBack()
          return refuse(id, step)
        }
        pending.settle()
        return { isMoved: true, text: t('dashboard.drop.archived', { title }) }
      }
      case 'restore':
        return restoreThenFollow(row, decision.target, drop, step)
    }
  }

  // Restores an archived task and then, if a target is given, moves it to that stage. The second
  // step has to wait for the restored row, since the move is decided from it.
  async function restoreThenFollow(
    row: DashboardTaskRow,
    target: Exclude<StageTarget, 'archived'> | null,
    drop: CardDrop,
    step: Step,
  ): Promise<Outcome> {
    const { t } = options()
    const { id, title } = row
    const pending = hold(id, target, drop.placement, false)
    inFlight.add(id)
    const isRestored = await succeeds(requests().restore({ taskId: id }))
    inFlight.delete(id)
    if (!isRestored) {
      pending.rollBack()
      return refuse(id, step)
    }
    // Revealed only after the restore has succeeded, unlike the other actions, which reveal the
    // card at once.
    step.revealDropped(id)
    const restored = { isMoved: true, text: t('dashboard.stage.announceRestored', { title }) }
    const readOwed = drop.alsoMarkRead && unreadOf(row).length > 0
    // Waits only if something is left to do. The wait is bounded, and without a row the restore
    // alone counts.
    const current = target !== null || readOwed ? await restoredRow(id) : undefined
    // A later drop may have taken the card over during the wait. Settling is harmless then,
    // because this token is no longer the current one.
    if (!current || !step.isCurrent()) {
      pending.settle()
      return restored
    }
    if (readOwed) void markCardRead(current)
    // The read marks were started just above, so only the stage is left to decide.
    const next = decideAfterRestore({ target, readOwed: false }, current)
    // The work is done and the task can't be set aside, so the held stage is withdrawn; the
    // sentence says that the task was restored but stays done.
    if (next.kind === 'staysDone') {
      pending.rollBack()
      return { isMoved: true, text: t('dashboard.drop.restoredStaysDone', { title }) }
    }
    const isDone = next.kind !== 'pick' || (await step.sendStage({ request: next.request, title, onSend: () => {} }))
    if (isDone) pending.settle()
    else pending.rollBack()
    // Even if the stage request failed, the task is out of the archive. The card therefore counts
    // as moved, though its pending place is rolled back.
    return restored
  }

  async function readCard(row: DashboardTaskRow, { placement }: CardDrop, step: Step): Promise<Outcome> {
    const { id, title } = row
    if (unreadOf(row).length === 0) return refuse(id, step)
    const pending = hold(id, null, placement)
    step.revealDropped(id)
    const isRead = await markCardRead(row)
    pending[isRead ? 'settle' : 'rollBack']()
    return isRead ? { isMoved: true, text: options().t('dashboard.drop.markedRead', { title }) } : failed
  }

  async function fileCard(
    row: DashboardTaskRow,
    groupId: string | null,
    placement: string | null,
    step: Step,
  ): Promise<Outcome> {
    // The placement is null when the card was archived just before. Nothing is held then, and
    // settling only compares the remaining entries with the tasks.
    const pending = hold(row.id, null, placement)
    step.revealDropped(row.id)
    const outcome = await step.file({ row, groupId })
    pending[outcome.isMoved ? 'settle' : 'rollBack']()
    return outcome
  }

  async function applyDropAction(row: DashboardTaskRow, drop: CardDrop, step: Step): Promise<Outcome> {
    const { t } = options()
    const { id, sessions, task, title } = row
    const { action, placement } = drop
    switch (action.kind) {
      case 'stage':
        return applyStageDecision(row, decideStageMove(row, action.target), drop, step)
      case 'reopen':
        return applyStageDecision(row, reopenDecision(row), drop, step)
      case 'restore':
        return task.status === 'archived' ? restoreThenFollow(row, null, drop, step) : refuse(id, step)
      case 'mark-read':
        return readCard(row, drop, step)
      case 'mark-unread': {
        // The session active last comes first: of sessions active at 9:00, 11:00 and 10:00, the
        // one of 11:00 is marked. toSorted works on a copy, so the row keeps its own order.
        const last = sessions.toSorted((one, other) => Date.parse(other.lastActiveAt) - Date.parse(one.lastActiveAt))[0]
        if (!last) return refuse(id, step)
        const pending = hold(id, null, placement)
        step.revealDropped(id)
        const isDone = await succeeds(requests().markUnread({ sessionId: last.id }))
        pending[isDone ? 'settle' : 'rollBack']()
        return isDone ? { isMoved: true, text: t('dashboard.drop.markedUnread', { title }) } : failed
      }
      case 'star': {
        if (task.starred) return refuse(id, step)
        const pending = hold(id, null, placement)
        step.revealDropped(id)
        // Not awaited: whether the card counts as moved depends on the star alone.
        if (drop.alsoMarkRead) void markCardRead(row)
        const isDone = await succeeds(requests().star({ taskId: id, starred: true }))
        pending[isDone ? 'settle' : 'rollBack']()
        return isDone ? { isMoved: true, text: t('dashboard.drop.starred', { title }) } : failed
      }
      case 'group':
        return fileCard(row, action.groupId, placement, step)
      case 'group-with':
        return failed
      // Nothing is sent for the card itself. It counts as moved, and applyDrop puts it in its
      // place through placeByHand.
      case 'reorder':
        step.revealDropped(id)
        return { isMoved: true, text: null }
    }
  }

  /** A cell of another lane changes the group first, so that a task is never half moved without anybody seeing it. */
  async function fileThenApply(row: DashboardTaskRow, drop: CardDrop, step: Step): Promise<Outcome> {
    const { group, ...rest } = drop
    if (!group) return applyDropAction(row, rest, step)
    // Who calls the archiving off has moved nothing.
    const isArchiving = rest.action.kind === 'stage' && rest.action.target === 'archived'
    const first = await (isArchiving
      ? applyDropAction(row, rest, step)
      : fileCard(row, group.groupId, drop.placement, step))
    // Without the first half the second must not start. After a later drop the first half still
    // counts as done, but the rest is left to that drop.
    if (!first.isMoved || !step.isCurrent()) return first.isMoved ? first : failed
    // The placement is already held by the archiving, so the group change passes null instead of
    // holding it again.
    const second = await (isArchiving ? fileCard(row, group.groupId, null, step) : applyDropAction(row, rest, step))
    // Counts as moved even if the second half failed, because the first is done. Two sentences are
    // joined by a space, and an empty result becomes null.
    return { isMoved: true, text: [first.text, second.text].filter(Boolean).join(' ') || null }
  }

  // Drops that a person may call off, or whose group change or restore has to succeed first. The
  // manual order waits for their outcome.
  const waitsForAnswer = ({ action, group }: CardDrop) =>
    group !== undefined ||
    action.kind === 'group' ||
    action.kind === 'restore' ||
    (action.kind === 'stage' && (action.target === 'archived' || action.target === 'later'))

  // The order of steps matters: claim the generations, start all cards, place them by hand, then
  // speak once.
  async function applyDrop(request: DropRequest): Promise<void> {
    const { drops, focus, key, locate, order, refused, target, via } = request
    // Cards that have vanished or are being archived or restored are left out without a word. If
    // none remains, nothing is announced either.
    const cards = drops.flatMap(({ taskId, drop: each }) => {
      const row = shownRow(taskId)
      return row && canMove(taskId) ? [{ row, drop: each }] : []
    })
    if (cards.length === 0) return
    // Refused cards count too: one accepted and one refused make two, so the joint sentence is
    // used instead of the card's own.
    const isAlone = cards.length + refused === 1
    const shared = createSharedRequests()
    const ids = cards.map(({ row }) => row.id)
    // If a task's first drop has number 1 and a second drop raises it to 2, isCurrent turns false
    // for the first. The numbers are stored before any card starts, so each step compares with its
    // own drop.
    const own = new Map(ids.map((id) => [id, (generations.get(id) ?? 0) + 1]))
    for (const [id, generation] of own) generations.set(id, generation)
    const isCurrent = (id: string) => generations.get(id) === own.get(id)

    // Each call runs up to its first await before the next one starts, so the pending places of
    // the cards appear together.
    const outcomes = cards.map(({ row, drop: each }) =>
      fileThenApply(row, each, {
        ...shared,
        isQuiet: !isAlone || via === 'keyboard',
        isCurrent: () => isCurrent(row.id),
        revealDropped(taskId) {
          // Several cards would compete for focus and scrolling, so only the first may ask to be
          // revealed.
          if (taskId === ids[0]) dashboardDragStore.requestReveal(taskId, { focus, locate })
        },
      }),
    )
    const place = (taskIds: readonly string[]) =>
      order && taskIds.length > 0 ? options().placeByHand(taskIds, key, order) : Promise.resolve(null)
    const isLate = cards.some((card) => waitsForAnswer(card.drop))
    // Without such a wait, the whole selection is placed at once, so the order doesn't lag behind
    // the card. Otherwise only cards that moved and weren't dropped again are placed afterwards.
    const early = isLate ? null : place(ids)
    const results = await Promise.all(outcomes)
    // The results stand in the order of the cards, so an index finds the id that belongs to it.
    const moved = ids.filter((_id, index) => results[index]!.isMoved)
    const placed = await (early ?? place(moved.filter(isCurrent)))
    const { t } = options()
    // With three cards moved and one refused, the sentence gets 3 of 4, with 1 left over. For
    // several cards without a target name, this part stays empty.
    const said = isAlone
      ? results[0]!.text
      : target && manyDropAnnouncement(t, moved.length, ids.length + refused, target)
    const text = [said, placed].filter(Boolean).join(' ')
    if (text) announceText(text)
  }

  const canMove = (taskId: string) => !inFlight.has(taskId) && rawRow(taskId) !== undefined
  return {
    canMove,
    drop: (request) => void applyDrop(request),
    observe,
    // Stops the timers and empties both page values. Requests under way run on, but their tokens
    // match nothing any more, so their answers leave the entries alone.
    dispose() {
      stages.dispose()
      placements.dispose()
    },
  }
}
