import { useMemo } from 'react'
import { createPageValue, usePageValue, type PageValue } from '#ui/foundation/page-value.ts'
import type { DirectoryNode } from '../model/build-tree.ts'

type Choices = ReadonlyMap<string, boolean>

const noChoices: Choices = new Map()
const stores = new Map<string, PageValue<Choices>>()

export interface FolderExpansion {
  isExpanded: (node: DirectoryNode) => boolean
  setExpanded: (folders: readonly string[], isExpanded: boolean) => void
  /** Every folder that was opened or closed by hand. */
  choices: Choices
}

/** Which folders of a tree are open. Views of the same `storeKey` share it as long as the page lives. */
export function useFolderExpansion(storeKey: string, isOpenByDefault: boolean): FolderExpansion {
  const store = stores.getOrInsertComputed(storeKey, () => createPageValue(noChoices))
  const choices = usePageValue(store)
  return useMemo(
    () => ({
      choices,
      // Folders that share a row may have had rows of their own when they were opened.
      isExpanded: ({ chain }) =>
        chain.map((folder) => choices.get(folder)).findLast((choice) => choice !== undefined) ?? isOpenByDefault,
      setExpanded(folders, isExpanded) {
        const next = new Map(store.read())
        for (const folder of folders) next.set(folder, isExpanded)
        store.set(next)
      },
    }),
    [store, choices, isOpenByDefault],
  )
}
