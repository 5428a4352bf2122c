/** A bullet or a number, and a box with one character in it. */
const taskListItem = /^((?:\s|>)*(?:[-*+]|\d{1,9}[.)])\s+\[)(.)(\](?=\s|$))/

/** The text with the box on a line ticked or cleared, counted from 1; null when there is no box on it. */
export function toggleTaskListLine(text: string, line: number, checked: boolean): string | null {
  const lines = text.split('\n')
  const item = Number.isInteger(line) && line >= 1 ? taskListItem.exec(lines[line - 1] ?? '') : null
  if (!item) return null
  const [before, start, mark] = item as unknown as [string, string, string]
  if ((mark !== ' ') === checked) return text
  lines[line - 1] = start + (checked ? 'x' : ' ') + ']' + lines[line - 1]!.slice(before.length)
  return lines.join('\n')
}

export interface TaskListItem {
  /** What tells the item from others of its list: all but the state of its box. */
  key: string
  checked: boolean
}

export function readTaskListLine(line: string): TaskListItem | null {
  const item = taskListItem.exec(line)
  if (!item) return null
  const [before, start, mark] = item as unknown as [string, string, string]
  return { key: `${start}]${line.slice(before.length)}`, checked: mark !== ' ' }
}
