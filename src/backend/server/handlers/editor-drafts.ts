/*
 * Keeps drafts by scope, id and field, and emits an event for each one it stores. Saving answers
 * null when the text is in place, and otherwise the stored text that won.
 */
import { z } from 'zod'
import type { BackendServices } from '../services.ts'
import { checked, id, optional, optionalText } from './checked.ts'
import type { HandlerSet } from './handler-sets.ts'

/** Texts that people have begun to write, which every window and device shows. */
export const createEditorDraftHandlers = ({ db, events }: Pick<BackendServices, 'db' | 'events'>) =>
  ({
    getEditorDraft: checked([id, id, id], (scope, scopeId, field) => db.getEditorDraft(scope, scopeId, field)),
    setEditorDraft: checked(
      [id, id, id, optionalText, optional(z.string())],
      (scope, scopeId, field, text = '', base) => {
        const current = db.getEditorDraft(scope, scopeId, field) ?? ''
        if (text === current) return null
        // Text based on 'a' is not stored over 'b'; the caller gets 'b' back. Without a base it
        // replaces whatever is there.
        if (base !== undefined && base !== current) return current
        db.setEditorDraft(scope, scopeId, field, text)
        events.emit('editor-draft-changed', { scope, scopeId, field })
        return null
      },
    ),
  }) satisfies HandlerSet<'app'>
