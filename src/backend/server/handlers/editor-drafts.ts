import type { BackendServices } from '../services.ts'
import type { HandlerSet } from './handler-sets.ts'
import { requireText } from './request-checks.ts'

/** Texts that people have begun to write, which every window and device shows. */
export const createEditorDraftHandlers = ({ db, events }: Pick<BackendServices, 'db' | 'events'>) =>
  ({
    getEditorDraft: (scope, scopeId, field) => db.getEditorDraft(...readPlace(scope, scopeId, field)),
    setEditorDraft(givenScope, givenId, givenField, content) {
      const [scope, scopeId, field] = readPlace(givenScope, givenId, givenField)
      const text = typeof content === 'string' ? content : ''
      if (text === (db.getEditorDraft(scope, scopeId, field) ?? '')) return
      db.setEditorDraft(scope, scopeId, field, text)
      events.emit('editor-draft-changed', { scope, scopeId, field })
    },
  }) satisfies HandlerSet<'app'>

const readPlace = (scope: unknown, scopeId: unknown, field: unknown): [string, string, string] => [
  requireText(scope, 'scope'),
  requireText(scopeId, 'scopeId'),
  requireText(field, 'field'),
]
