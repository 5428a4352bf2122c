/**
 * Cuts a text into runs of neighbouring characters that share the same properties, so that matched
 * parts can be shown differently. `runsOf` walks the text once and is told the properties of each
 * index; the two exported functions differ in what they ask for, and for a path that includes
 * whether the index lies in its last part.
 */
export interface TextRun {
  text: string
  matched: boolean
}

export interface PathRun extends TextRun {
  /** In the last part of the path. */
  inName: boolean
}

function runsOf<Run extends TextRun>(text: string, propertiesAt: (index: number) => Omit<Run, 'text'>): Run[] {
  const runs: Run[] = []
  for (let index = 0; index < text.length; index++) {
    const properties = propertiesAt(index) as Omit<Run, 'text'> & Record<string, unknown>
    const last = runs.at(-1) as (Run & Record<string, unknown>) | undefined
    // A run grows only while each property stays equal, so a change in any one of them starts a
    // new run. The texts of the runs joined together give the original text.
    if (last && Object.keys(properties).every((name) => last[name] === properties[name])) last.text += text[index]!
    else runs.push({ ...properties, text: text[index]! } as unknown as Run)
  }
  return runs
}

/** The parts of a text that a query has matched, and those between them. */
export function highlightSegments(text: string, indices: readonly number[]): TextRun[] {
  if (indices.length === 0) return [{ text, matched: false }]
  const matched = new Set(indices)
  return runsOf<TextRun>(text, (index) => ({ matched: matched.has(index) }))
}

export function highlightPathSegments(path: string, indices: readonly number[]): PathRun[] {
  const matched = new Set(indices)
  // Without a slash `lastIndexOf` gives -1 and the name starts at 0, so the whole path counts as
  // the name.
  const nameStart = path.lastIndexOf('/') + 1
  return runsOf<PathRun>(path, (index) => ({ matched: matched.has(index), inName: index >= nameStart }))
}
