/*
 * Reads the text of an `apply_patch` call in two ways: as the distinct paths that its header lines
 * name, and as diffs. The diff pass goes through the lines once and remembers the current file and
 * the diff still open, which marker lines close.
 */
import type { ToolCallContent } from '#common/session/acp.ts'

const fileHeader = /^\*\*\* (Add File|Update File|Delete File|Move to): (.+?)\r?$/gm

/** The files that a patch of the tool `apply_patch` names. */
export const patchedPaths = (patch: string): string[] => [
  ...new Set(patch.matchAll(fileHeader).map(([, , path]) => path!.trim())),
]

/** A patch as diffs: one for each added file and each changed place. */
export function patchDiffs(patch: string): ToolCallContent[] {
  const diffs: { type: 'diff'; path: string; oldText: string | null; newText: string }[] = []
  let file: { path: string; isNew: boolean } | undefined
  let open: (typeof diffs)[number] | undefined
  for (const line of patch.split(/\r?\n/)) {
    const [, action, path] = line.matchAll(fileHeader).next().value ?? []
    if (path) file = { path: path.trim(), isNew: action === 'Add File' }
    if (line.startsWith('*** End Patch')) file = undefined
    if (line.startsWith('***') || line.startsWith('@@')) open = undefined
    else if (file) {
      if (!open) diffs.push((open = { type: 'diff', path: file.path, oldText: file.isNew ? null : '', newText: '' }))
      // A context line goes into both texts: ` a`, `-b`, `+c` give the old lines a, b and the new
      // lines a, c. An added file keeps null.
      if (line[0] !== '+' && open.oldText !== null) open.oldText += `${line.slice(1)}\n`
      if (line[0] !== '-') open.newText += `${line.slice(1)}\n`
    }
  }
  return diffs
}
