// The diff-search worker: a person's regular expression may never end, and only a thread can be stopped.
import { parentPort } from 'node:worker_threads'
import { errorMessage } from '#common/text/error-message.ts'
import { findInText } from '#common/text/find-in-text.ts'
import { findSectionStarts } from '#backend/git/parsers/diff-header.ts'
import { sectionPath } from './changed-files.ts'
import type { DiffSearchJob, DiffSearchReply } from './search-replies.ts'

/** The text that was searched last: a person types one query after another. */
let held: { textId: number; files: Map<string, string[]> } | undefined

/** The lines of each file's hunks as a view shows them: without markers, line ends and git's own remarks. */
function splitIntoLines(text: string): Map<string, string[]> {
  const files = new Map<string, string[]>()
  const starts = findSectionStarts(text)
  for (const [index, start] of starts.entries()) {
    const section = text.slice(start, starts[index + 1])
    const firstHunk = section.indexOf('\n@@ -')
    const path = firstHunk < 0 ? undefined : sectionPath(section, 0, firstHunk + 1)
    if (path === undefined) continue
    const lines = files.getOrInsert(path, [])
    for (const line of section.slice(firstHunk + 1).split('\n'))
      if (/^[-+ ]/.test(line)) lines.push(line.slice(1, line.endsWith('\r') ? -1 : undefined))
  }
  return files
}

function answer({ id, textId, text, query, options }: DiffSearchJob): DiffSearchReply {
  try {
    if (held?.textId !== textId) held = { textId, files: splitIntoLines(Buffer.from(text.buffer).toString()) }
    const finder = findInText(query, options)
    if (!finder?.ok) return { type: 'found', id, files: [] }
    const files = [...held.files].flatMap(([path, lines]) => {
      let matches = 0
      for (const line of lines) finder.matchLine(line, () => ++matches > 0)
      return matches > 0 ? { path, matches } : []
    })
    return { type: 'found', id, files }
  } catch (err) {
    return { type: 'failed', id, message: errorMessage(err) }
  }
}

parentPort?.on('message', (job: DiffSearchJob) => parentPort?.postMessage(answer(job), []))
