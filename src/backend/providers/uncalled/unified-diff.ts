/** A changed file in GitLab's lists of changes. */
export interface DiffEntry {
  old_path?: string | null
  new_path?: string | null
  a_mode?: string | null
  b_mode?: string | null
  new_file?: boolean
  deleted_file?: boolean
  renamed_file?: boolean
  diff?: string | null
}

/** The changes of a file as git would print them. */
export function toUnifiedDiff(entry: DiffEntry): string {
  const { a_mode: oldMode, b_mode: newMode, diff } = entry
  const [oldPath, newPath] = [entry.old_path || entry.new_path, entry.new_path || entry.old_path]
  const lines = [`diff --git a/${oldPath} b/${newPath}`]
  if (entry.new_file && newMode) lines.push(`new file mode ${newMode}`)
  else if (entry.deleted_file && oldMode) lines.push(`deleted file mode ${oldMode}`)
  else if (oldMode && newMode && oldMode !== newMode) lines.push(`old mode ${oldMode}`, `new mode ${newMode}`)
  if (entry.renamed_file) lines.push(`rename from ${oldPath}`, `rename to ${newPath}`)
  if (diff) {
    lines.push(
      `--- ${entry.new_file ? '/dev/null' : `a/${oldPath}`}`,
      `+++ ${entry.deleted_file ? '/dev/null' : `b/${newPath}`}`,
    )
    lines.push(diff.replace(/\n$/, ''))
  }
  return `${lines.join('\n')}\n`
}
