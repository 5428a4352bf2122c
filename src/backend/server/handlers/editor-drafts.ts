import type { BackendServices } from '../services.ts'
import { checked, id, optionalText } from './checked.ts'
import type { HandlerSet } from './handler-sets.ts'

/** Texts that people have begun to write, which every window and device shows. */
export const createEditorDraftHandlers = ({ db, events }: Pick<BackendServices, 'db' | 'events'>) =>
  ({
    getEditorDraft: checked([id, id, id], (scope, scopeId, field) => db.getEditorDraft(scope, scopeId, field)),
    setEditorDraft: checked([id, id, id, optionalText], (scope, scopeId, field, text = '') => {
      if (text === (db.getEditorDraft(scope, scopeId, field) ?? '')) return
      db.setEditorDraft(scope, scopeId, field, text)
      events.emit('editor-draft-changed', { scope, scopeId, field })
    }),
  }) satisfies HandlerSet<'app'>
