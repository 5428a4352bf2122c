import { entryKinds, isFolder, type DirectoryEntry } from '#contract/requests/directories.ts'

export interface PickerEntry {
  name: string
  kind: 'folder' | 'file' | 'unsupported'
  isLink: boolean
}

export interface ShownEntries {
  entries: readonly PickerEntry[]
  /** More are there, and hidden. */
  hiddenCount: number
}

/** Folders come first. Files are shown only where one can be chosen. */
export function listEntries(
  found: readonly DirectoryEntry[],
  { withFiles, withHidden }: { withFiles: boolean; withHidden: boolean },
): ShownEntries {
  const all = found
    .map((entry): PickerEntry => {
      const isLink = (entry.type & entryKinds.symbolicLink) !== 0
      // What a link leads to is only known of folders.
      const kind = isFolder(entry) ? 'folder' : isLink ? 'unsupported' : 'file'
      return { name: entry.name, kind, isLink }
    })
    .filter(({ kind }) => kind === 'folder' || withFiles)
    .toSorted((one, other) => Number(other.kind === 'folder') - Number(one.kind === 'folder'))
  const entries = withHidden ? all : all.filter(({ name }) => !name.startsWith('.'))
  return { entries, hiddenCount: all.length - entries.length }
}

/** The name that somebody means who types letters over a list. A single letter goes on to the next name. */
export function matchTypeAhead(names: readonly string[], typed: string, current: string | null): string | undefined {
  const text = typed.toLocaleLowerCase()
  const from = current === null ? 0 : names.indexOf(current) + (text.length === 1 ? 1 : 0)
  const ordered = [...names.slice(from), ...names.slice(0, from)]
  const find = (matches: (name: string) => boolean) => ordered.find((name) => matches(name.toLocaleLowerCase()))
  return find((name) => name.startsWith(text)) ?? find((name) => name.includes(text))
}

/** The name that is most like one that wasn't found; nothing where none is near. */
export function closestName(names: readonly string[], wanted: string): string | undefined {
  // It is there and leads nowhere, as a broken link does: nobody misspelt it.
  if (names.includes(wanted)) return undefined
  const most = Math.max(1, Math.floor(wanted.length / 3))
  const ranked = names
    .map((name) => ({ name, distance: countEdits(name.toLocaleLowerCase(), wanted.toLocaleLowerCase()) }))
    .toSorted((one, other) => one.distance - other.distance)
  return ranked[0] && ranked[0].distance <= most ? ranked[0].name : undefined
}

/** How many letters have to be changed, added or left out. */
function countEdits(from: string, to: string): number {
  let row = Array.from({ length: to.length + 1 }, (_, index) => index)
  for (const [index, letter] of Array.from(from).entries()) {
    const next = [index + 1]
    for (let at = 0; at < to.length; at++) {
      next.push(Math.min(next[at]! + 1, row[at + 1]! + 1, row[at]! + (letter === to[at] ? 0 : 1)))
    }
    row = next
  }
  return row[to.length]!
}
