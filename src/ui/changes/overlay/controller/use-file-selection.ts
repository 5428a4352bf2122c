import { useCallback, useState } from 'react'
import type { FileKey } from '#ui/foundation/helpers/diff-view-state.ts'
import {
  listSelectionReducer,
  type ListSelection,
  type ListSelectionAction,
} from '#ui/foundation/helpers/list-selection.ts'
import { fitSelection, toUntouched, type FitInput } from './fit-selection.ts'

interface SelectionOptions {
  /** Another value begins anew with the initial files. */
  source: unknown
  initial: readonly FileKey[]
  /** Shows the files below it until the person selects others: a path with a slash, or nothing for the root. */
  folder: string | undefined
  /** What the list holds; nothing while it isn't read. */
  listed: Omit<FitInput, 'selection' | 'autoSelected'> | undefined
}

interface SelectedFiles {
  source: unknown
  list: ListSelection<FileKey>
  autoSelected: FileKey | null
  folder: string | undefined
}

const begin = ({ source, initial, folder }: SelectionOptions): SelectedFiles => ({
  source,
  folder: initial.length === 0 ? folder : undefined,
  list: { selection: initial, anchor: initial[0] ?? null },
  autoSelected: null,
})

/** Which files of a list the viewer shows. It follows the list, whose files come and go while an agent writes. */
export function useFileSelection(options: SelectionOptions) {
  const [stored, setStored] = useState(() => begin(options))
  const before = stored.source === options.source ? stored : begin(options)
  const selected = options.listed ? fit(before, options.listed) : before
  if (selected !== stored) setStored(selected)
  const select = useCallback(
    (action: ListSelectionAction<FileKey>) =>
      setStored((current) => ({
        ...current,
        list: listSelectionReducer(current.list, action),
        autoSelected: null,
        folder: undefined,
      })),
    [],
  )
  return { list: selected.list, folder: selected.folder, select }
}

function fit(before: SelectedFiles, listed: NonNullable<SelectionOptions['listed']>): SelectedFiles {
  const { list, autoSelected, folder } = before
  if (folder !== undefined) {
    const { commentedPath, keys, renamed } = listed
    const commented = list.selection.find(({ path }) => path === commentedPath)
    const isGone = commented && !renamed.has(commented.path) && !keys.some(({ path }) => path === commented.path)
    const selection = [
      ...keys.filter(({ path }) => path.startsWith(folder)),
      ...(isGone ? [toUntouched(commented)] : []),
    ]
    const isSame =
      selection.length === list.selection.length && selection.every((key, at) => key === list.selection[at])
    return isSame ? before : { ...before, list: { selection, anchor: selection[0] ?? null } }
  }
  const fitted = fitSelection({ ...listed, selection: list.selection, autoSelected })
  if (fitted.selection === list.selection && fitted.autoSelected === autoSelected) return before
  const anchor = fitted.selection === list.selection ? list.anchor : (fitted.selection[0] ?? null)
  return { ...before, list: { selection: fitted.selection, anchor }, autoSelected: fitted.autoSelected }
}
