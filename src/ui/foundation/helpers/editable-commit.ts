export type EditableCommit = { kind: 'revert' } | { kind: 'commit'; text: string }

/** What becomes of text that was edited in place: nothing, when it is empty or as it was. */
export function decideEditableCommit(edited: string, before: string): EditableCommit {
  const text = edited.trim()
  return text === '' || text === before ? { kind: 'revert' } : { kind: 'commit', text }
}
