import { diffArrays } from 'diff'

interface LineChange {
  /** The changed range in the text that both changes began from; `end` is the first line behind it. */
  start: number
  end: number
  lines: string[]
}

function listChanges(base: string[], changed: string[]): LineChange[] {
  const changes: LineChange[] = []
  let line = 0
  for (const { added, removed, value } of diffArrays(base, changed)) {
    let change = changes.at(-1)
    if ((added || removed) && change?.end !== line) changes.push((change = { start: line, end: line, lines: [] }))
    if (added) change!.lines.push(...value)
    else line += value.length
    if (removed) change!.end = line
  }
  return changes
}

/** Joins two changes of one text. Undefined where both touch the same lines, or neighbouring ones. */
export function mergeLines(base: string, ours: string, theirs: string): string | undefined {
  const lines = base.split('\n')
  const [our = [], their = []] = [ours, theirs].map((text) => listChanges(lines, text.split('\n')))
  if (our.some(({ start, end }) => their.some((other) => start <= other.end && other.start <= end))) return undefined
  const fromTheEnd = [...our, ...their].toSorted((one, other) => other.start - one.start)
  for (const change of fromTheEnd) lines.splice(change.start, change.end - change.start, ...change.lines)
  return lines.join('\n')
}
