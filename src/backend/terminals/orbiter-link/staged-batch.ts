import type { OrbiterScope } from '#backend/storage/ledger/ledger-transaction.ts'
import type { OrbiterConversationStore, SemanticEffects } from '#backend/storage/ledger/orbiter-conversation.ts'
import { createMessageChunkCoalescer } from '#backend/storage/session-log/message-chunks.ts'
import type { PendingPromptRow } from '#common/session/pending-prompts.ts'
import type { SessionUpdate } from '#common/session/updates.ts'

/** The effects of a line on its session. They are stored together with the line, and shown only then. */
export interface StagedBatch {
  /** Updates for the session's log, each one row of it. */
  updates: SessionUpdate[]
  /** The session's whole queue of prompts, when it changed. */
  pendingPrompts?: PendingPromptRow[]
  recovery?: { version: number; state: unknown }
  /**
   * Shows the stored updates to pages, each in a frame with a number of its own. Streamed text may have been joined on
   * the way to the log, so `stored` counts and not `updates`: pages lose their place when they count other frames than
   * the log has rows.
   */
  publish(stored: SessionUpdate[]): void
}

export interface StagedFrame {
  seq: number
  batch?: StagedBatch
}

/** The effects of a batch in the form that the ledger takes. */
export function effectsOf(batch: StagedBatch | undefined, at: string): SemanticEffects {
  if (!batch) return {}
  const { updates, pendingPrompts, recovery } = batch
  return { semanticUpdates: updates, pendingPrompts, recovery: recovery && { ...recovery, updatedAt: at } }
}

/**
 * Stores a run of frames in one transaction, and answers what publishes them in order. The streamed text of the first
 * `coalesce` frames is joined, so that a burst of words becomes one row.
 */
export function storeRun(
  db: OrbiterConversationStore,
  scope: OrbiterScope,
  run: StagedFrame[],
  coalesce: number,
): () => void {
  const at = new Date().toISOString()
  const updates = run.map(({ batch }) => batch?.updates ?? [])
  const joined = joinText(updates.slice(0, coalesce).flat(), at)
  // A line that changes nothing has nobody who would announce what is stored with it.
  const carrier = run.findIndex(({ batch }) => batch)
  const stored = updates.map((own, index) => (index >= coalesce ? own : index === carrier ? joined : []))
  db.ingestOrbiterNotificationFrames({
    ...scope,
    direction: 'rx',
    frames: run.map(({ seq }, index) => ({ seq, semanticUpdates: stored[index] })),
    pendingPrompts: run.findLast(({ batch }) => batch?.pendingPrompts)?.batch?.pendingPrompts,
    recovery: effectsOf(run.findLast(({ batch }) => batch?.recovery)?.batch, at).recovery,
  })
  return () => {
    const failures: unknown[] = []
    run.forEach(({ batch }, index) => {
      try {
        batch?.publish(stored[index] ?? [])
      } catch (err) {
        failures.push(err)
      }
    })
    if (failures.length > 0) throw failures[0]
  }
}

function joinText(updates: SessionUpdate[], at: string): SessionUpdate[] {
  const joined: SessionUpdate[] = []
  const coalescer = createMessageChunkCoalescer(({ update }) => joined.push(update), { split: true })
  for (const update of updates) coalescer.push({ update, at })
  coalescer.flush()
  return joined
}
