import type { TableContext } from '../table-context.ts'

/** Texts that people have begun in an editor and not sent, so that every window shows them. */
export interface EditorDraftStore {
  getEditorDraft(scope: string, scopeId: string, field: string): string | null
  /**
   * Stores a draft; an empty text deletes it. A draft for a deleted session or task is dropped, since a page may send
   * it late.
   */
  setEditorDraft(scope: string, scopeId: string, field: string, content: string | null): void
}

export function createEditorDraftStore({ db }: TableContext): EditorDraftStore {
  const select = db.prepare<{ content: string }>(
    'SELECT content FROM editor_drafts WHERE scope = ? AND scope_id = ? AND field = ?',
  )
  const save = db.prepare(`
    INSERT INTO editor_drafts (scope, scope_id, field, content, updated_at)
    SELECT :scope, :scopeId, :field, :content, datetime('now')
    WHERE CASE :scope
      WHEN 'session' THEN EXISTS (SELECT 1 FROM session_metadata WHERE id = :scopeId)
      WHEN 'task' THEN EXISTS (SELECT 1 FROM tasks WHERE id = :scopeId)
      ELSE TRUE END
    ON CONFLICT DO UPDATE SET content = excluded.content, updated_at = excluded.updated_at`)
  const deleteOne = db.prepare('DELETE FROM editor_drafts WHERE scope = ? AND scope_id = ? AND field = ?')

  return {
    getEditorDraft: (scope, scopeId, field) => select.get(scope, scopeId, field)?.content ?? null,
    setEditorDraft(scope, scopeId, field, content) {
      if (content) save.run({ scope, scopeId, field, content })
      else deleteOne.run(scope, scopeId, field)
    },
  }
}
