export interface IdQuery {
  kind: 'task' | 'session'
  /** The beginning of the id, in lower case. */
  id: string
}

/** `task:` or `session:` with an id, as people copy it; nothing for any other text. */
export function readIdQuery(text: string): IdQuery | undefined {
  const [, kind, id] = /^(task|session):([\da-f-]+)$/i.exec(text.trim()) ?? []
  return kind && id ? { kind: kind.toLowerCase() as IdQuery['kind'], id: id.toLowerCase() } : undefined
}
