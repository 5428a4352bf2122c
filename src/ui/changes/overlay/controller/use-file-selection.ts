import { useCallback, useState } from 'react'
import type { FileKey } from '#ui/foundation/helpers/diff-view-state.ts'
import {
  listSelectionReducer,
  type ListSelection,
  type ListSelectionAction,
} from '#ui/foundation/helpers/list-selection.ts'
import { fitSelection, type FitInput } from './fit-selection.ts'

interface SelectionOptions {
  /** Another value begins anew with the initial files. */
  source: unknown
  initial: readonly FileKey[]
  /** What the list holds; nothing while it isn't read. */
  listed: Omit<FitInput, 'selection' | 'autoSelected'> | undefined
}

interface SelectedFiles {
  source: unknown
  list: ListSelection<FileKey>
  autoSelected: FileKey | null
}

const begin = ({ source, initial }: SelectionOptions): SelectedFiles => ({
  source,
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
      setStored((current) => ({ ...current, list: listSelectionReducer(current.list, action), autoSelected: null })),
    [],
  )
  return { list: selected.list, select }
}

function fit(before: SelectedFiles, listed: NonNullable<SelectionOptions['listed']>): SelectedFiles {
  const { list, autoSelected } = before
  const fitted = fitSelection({ ...listed, selection: list.selection, autoSelected })
  if (fitted.selection === list.selection && fitted.autoSelected === autoSelected) return before
  const anchor = fitted.selection === list.selection ? list.anchor : (fitted.selection[0] ?? null)
  return { ...before, list: { selection: fitted.selection, anchor }, autoSelected: fitted.autoSelected }
}
