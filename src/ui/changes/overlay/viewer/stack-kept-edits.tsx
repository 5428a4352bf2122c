import type { EditController } from '#ui/changes/edits/edit-controller.ts'
import { keptEditsOf, useKeptEdits } from '#ui/changes/edits/kept-edits.ts'
import { KeptEdits } from '#ui/changes/files/viewer/file-viewer.tsx'

interface StackKeptEditsProps {
  repoPath: string
  /** The files that are shown. */
  paths: readonly string[]
  edits: EditController
}

/** What was typed into these files before they left a view. */
export function StackKeptEdits({ repoPath, paths, edits }: StackKeptEditsProps) {
  const kept = useKeptEdits(keptEditsOf(repoPath)).filter(({ path }) => paths.includes(path))
  return kept.map(({ path }) => <KeptEdits key={path} root={repoPath} itemId={path} edits={edits} />)
}
