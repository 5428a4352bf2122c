import type { DraftRef } from '#ui/foundation/drafts/local-drafts.ts'
import { parseSelectionKey } from './selection.ts'

/** What a tab shows when it isn't a live session of the task. */
export type PreviewTarget =
  /** The composer of a new session. Without a `draftId` it is the task's default draft. */
  | { kind: 'draft'; taskId: string; draftId?: string }
  | { kind: 'archived'; sessionId: string }
  /** A conversation of another program, running or stored, by its `sessionIdentityKey`. */
  | { kind: 'external'; conversationKey: string }

export function previewIdOf(target: PreviewTarget): string {
  switch (target.kind) {
    case 'draft':
      return joinParts('draft', target.taskId, ...(target.draftId ? [target.draftId] : []))
    case 'archived':
      return joinParts('archived', target.sessionId)
    case 'external':
      return joinParts('external', target.conversationKey)
  }
}

/** Parses a preview id; undefined for any other text, since ids may come from an address. */
export function parsePreviewId(previewId: string): PreviewTarget | undefined {
  const [kind, id, draftId, ...rest] = splitParts(previewId)
  if (!id || rest.length > 0) return undefined
  if (kind === 'draft') return { kind, taskId: id, ...(draftId && { draftId }) }
  if (draftId !== undefined) return undefined
  if (kind === 'archived') return { kind, sessionId: id }
  return kind === 'external' ? { kind, conversationKey: id } : undefined
}

const joinParts = (...parts: string[]) => parts.map(encodeURIComponent).join(':')

function splitParts(text: string): string[] {
  try {
    return text.split(':').map(decodeURIComponent)
  } catch {
    return []
  }
}

/** The draft whose composer a tab shows; undefined for any other tab. */
export function draftOfTab(tabKey: string): DraftRef | undefined {
  const selection = parseSelectionKey(tabKey)
  const target = selection?.kind === 'session-preview' ? parsePreviewId(selection.previewId) : undefined
  return target?.kind === 'draft' ? { taskId: target.taskId, draftId: target.draftId ?? '' } : undefined
}
