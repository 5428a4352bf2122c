import type { ListEntry } from './entries/list-entries.ts'

/** Stands in for rows that have no component of their own yet. */
export function PlainRow({ entry }: { entry: ListEntry }) {
  return <p>{textOf(entry)}</p>
}

function textOf(entry: ListEntry): string {
  switch (entry.type) {
    case 'user':
    case 'system':
      return entry.content
    case 'assistant':
      return entry.content.map((block) => (block.type === 'text' ? block.text : '')).join('')
    case 'thought':
      return entry.text
    case 'tool_call':
      return entry.title
    default:
      return entry.type
  }
}
