export type EditableCommit = { kind: 'revert' } | { kind: 'commit'; value: string }

/** What becomes of text that was edited in place: nothing, when it is empty or as it was. */
export function decideEditableCommit(edited: string, before: string): EditableCommit {
  const value = edited.trim()
  return value === '' || value === before ? { kind: 'revert' } : { kind: 'commit', value }
}
