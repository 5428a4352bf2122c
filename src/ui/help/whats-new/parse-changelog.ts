import { toSlug } from '#ui/components/markdown/tree/heading-slugs.ts'

/** One of the main themes of a release. */
export interface ChangelogPillar {
  id: string
  title: string
}

export interface ChangelogHighlight {
  text: string
  pillarId: string
}

export interface ParsedChangelog {
  /** The note without its highlights. */
  body: string
  highlights: readonly ChangelogHighlight[]
  pillars: readonly ChangelogPillar[]
  /** The ids of the main points, by the line of `body`, from 1, on which each one's heading stands. */
  pillarLineIds: ReadonlyMap<number, string>
}

const mostHighlights = 3
const highlightsMarker = /^## Highlights\r?$/
const pillarsMarker = /^## Features\r?$/
const sectionEnd = /^## /
const highlightLine = /^- \[(.*)\]\(#(.*)\)\r?$/
const pillarHeading = /^### (.*?)\r?$/

/** Reads what a release note says of its themes. A line of no known kind stays as it is. */
export function parseChangelogPillars(note: string): ParsedChangelog {
  const body: string[] = []
  const recorded: { text: string; target: string }[] = []
  let isInBlock = false
  let hasBlock = false
  for (const line of note.split('\n')) {
    if (highlightsMarker.test(line)) {
      isInBlock = hasBlock = true
      continue
    }
    if (isInBlock && sectionEnd.test(line)) isInBlock = false
    if (!isInBlock) {
      body.push(line)
      continue
    }
    const found = highlightLine.exec(line)
    if (found) recorded.push({ text: found[1] ?? '', target: found[2] ?? '' })
  }

  const pillars: ChangelogPillar[] = []
  const pillarLineIds = new Map<number, string>()
  const used = new Set<string>()
  let isPillarSection = false
  for (const [index, line] of body.entries()) {
    if (pillarsMarker.test(line)) isPillarSection = true
    else if (sectionEnd.test(line)) isPillarSection = false
    else if (isPillarSection) {
      const title = pillarHeading.exec(line)?.[1]
      if (title === undefined) continue
      const base = `pillar-${toSlug(title)}`
      let id = base
      for (let next = 2; used.has(id); next += 1) id = `${base}-${next}`
      used.add(id)
      pillars.push({ id, title })
      pillarLineIds.set(index + 1, id)
    }
  }
  const highlights = recorded
    .filter(({ target }) => used.has(target))
    .slice(0, mostHighlights)
    .map(({ text, target }) => ({ text, pillarId: target }))
  return { body: hasBlock ? body.join('\n') : note, highlights, pillars, pillarLineIds }
}

/** The first line of a note names its version and its day. */
export function readNoteHead(note: string): { version: string; date: string } | undefined {
  const [, version, date] = /^# v(\S+) \u2014 (\d{4}-\d{2}-\d{2})\r?$/m.exec(note.split('\n', 1)[0]!) ?? []
  return version && date ? { version, date } : undefined
}
