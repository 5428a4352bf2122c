/*
 * Builds the registry of blocks that stand in front of a prompt's text. A source's `offer` makes a
 * block with a receipt from what the prompt entry or the session has at that moment, and its
 * `commit` gets the receipt back later to record the delivery. Offering records no delivery, so
 * what was offered for a prompt that then isn't sent can be offered again. `mark` guards the
 * records of delivery, and `written`, if present, tells afterwards whether the prompt got through,
 * so that some records can be taken back.
 */
import type { ContextDelivery } from '#backend/agents/sessions/context/context-delivery.ts'
import { sourceSessionBlock } from '#backend/agents/sessions/context/source-session-block.ts'
import { InjectedBlockRegistry, type InjectedBlockSource } from '#backend/agents/sessions/tracking/injected-blocks.ts'
import type { QueuedPromptEntry } from './queued-prompt.ts'
import { emitUpdate, runEffect } from '../stream.ts'
import type { ChatSession } from '../state.ts'
import type { SharedContextItem } from '#common/session/updates.ts'

type Source<Receipt> = InjectedBlockSource<QueuedPromptEntry, Receipt>

interface SharedContextReceipt {
  items: { id: string; version: number }[]
  rendered: SharedContextItem[]
  removedIds: string[]
}

/** What a session's prompts carry in front of the user's text. */
export function createInjectedBlocks(session: ChatSession): InjectedBlockRegistry<QueuedPromptEntry> {
  // The callback gets `written` as a function, and no such key at all when there is no promise to
  // wait for.
  const noteDelivered = (delivered: ContextDelivery, written: Promise<boolean> | undefined) =>
    runEffect(session, () =>
      session.callbacks.onContextDelivered(session.id, { ...delivered, ...(written && { written: () => written }) }),
    )
  const sharedContext: Source<SharedContextReceipt> = {
    key: 'sharedContext',
    offer({ sources }) {
      const context = sources?.getSharedContext?.()
      if (!context) return null
      const { block, items, rendered, removedIds } = context
      // The receipt holds copies, so a source that changes its arrays before the commit doesn't
      // change what is recorded.
      const versions = items.map(({ id, version }) => ({ id, version }))
      return { block, receipt: { items: versions, rendered: [...rendered], removedIds: [...removedIds] } }
    },
    commit({ items, rendered, removedIds }, { mark, report, written }) {
      if (mark) noteDelivered({ sharedContext: items }, written)
      // Recording and reporting are separate: items that were neither rendered nor removed this
      // time still count as delivered above, but give the user no update.
      if (!report || rendered.length + removedIds.length === 0) return
      emitUpdate(session, { type: 'shared_context_update', items: rendered, removedIds })
    },
  }
  const taskResources: Source<NonNullable<ContextDelivery['taskResources']>> = {
    key: 'taskResources',
    offer({ sources }) {
      const resources = sources?.getTaskResources?.()
      if (!resources) return null
      const { block, fingerprint, sections } = resources
      return { block, receipt: { fingerprint, sections } }
    },
    commit(receipt, { mark, written }) {
      if (mark) noteDelivered({ taskResources: receipt }, written)
    },
  }
  const sourceSession: Source<{ sessionId: string }> = {
    key: 'sourceSession',
    offer: () => pendingSourceSessionBlock(session),
    commit({ sessionId }, { mark, written }) {
      const source = session.sourceSessions.find((candidate) => candidate.sessionId === sessionId)
      if (!mark || !source) return
      // Set at once, so that the next prompt doesn't offer the same source again while the write
      // is pending. If it turns out not to be written, the flag falls back to false and the source
      // is offered anew.
      source.delivered = true
      void written?.then((isWritten) => (source.delivered = isWritten))
    },
  }
  const panelLocation: Source<true> = {
    key: 'panelLocation',
    offer() {
      const block = session.services.panelLocationBlock(session.id)
      return block ? { block, receipt: true } : null
    },
    commit() {},
  }
  const inbox: Source<{ throughId: number; unread: number }> = {
    key: 'inbox',
    offer({ sources }) {
      const pointer = sources?.getInboxPointer?.()
      if (!pointer) return null
      const { block, throughId, unread } = pointer
      return { block, receipt: { throughId, unread } }
    },
    commit({ throughId }, { mark, written }) {
      if (!mark) return
      const { id, logger, services } = session
      runEffect(session, () => services.inboxTold(id, throughId))
      // The catch covers both a rejected `written` and a failing `inboxNotTold`, as nobody awaits
      // this chain.
      written
        ?.then((isWritten) => isWritten || services.inboxNotTold(id))
        .catch((err: unknown) => logger.warn('an agent is not told of its inbox again', { sessionId: id, err }))
    },
  }
  return new InjectedBlockRegistry<QueuedPromptEntry>([
    sharedContext,
    taskResources,
    sourceSession,
    panelLocation,
    inbox,
  ] as InjectedBlockSource<QueuedPromptEntry>[])
}

export function pendingSourceSessionBlock(
  session: ChatSession,
): { block: string; receipt: { sessionId: string } } | null {
  // One source goes with a prompt: with two undelivered, the second is offered once the first is
  // marked.
  const source = session.sourceSessions.find(({ delivered }) => !delivered)
  if (!source) return null
  const { sessionId } = source
  const isDeleted = !session.services.database.getSessionMetadata(sessionId)
  const block = sourceSessionBlock(source, { hasWorkspaceMcp: Boolean(session.mcpServer), isDeleted })
  if (block) return { block, receipt: { sessionId } }
  // An undeliverable source comes up again at the next offer, so the flag keeps the warning to one
  // per session.
  if (!session.sourceSessionWarned) {
    session.sourceSessionWarned = true
    session.logger.warn('source session not delivered: no workspace tools and no stored excerpt', {
      sessionId: session.id,
      sourceSessionId: sessionId,
    })
  }
  return null
}
