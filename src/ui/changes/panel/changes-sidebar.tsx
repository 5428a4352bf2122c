import { useImperativeHandle, useRef } from 'react'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ChangedFilesTree, type ChangedFilesTreeHandle } from '../tree/view/changed-files-tree.tsx'
import { useFolderExpansion } from '../tree/view/folder-expansion.ts'
import { listLayout } from './list-layout.ts'
import type { ChangesSidebarProps } from './panel-host.ts'

export function ChangesSidebar({ worktree, files, selection, select, list }: ChangesSidebarProps) {
  const t = useTranslation()
  const layout = usePageValue(listLayout)
  const expansion = useFolderExpansion(worktree.resourceId, true)
  const tree = useRef<ChangedFilesTreeHandle>(null)
  useImperativeHandle(list, () => ({
    revealPath: (path, options) => tree.current?.revealPath(path, options) ?? false,
    focus: () => tree.current?.focus() ?? false,
    focusFilter() {},
    order: () => tree.current?.order() ?? [],
  }))
  return (
    <ChangedFilesTree
      ref={tree}
      label={t('git.changedFilesList')}
      layout={layout}
      files={(files.summary?.files ?? []).map((file) => ({
        ...file,
        key: { path: file.path, section: files.section },
      }))}
      expansion={expansion}
      selection={selection.selection}
      select={select}
      onOpen={() => {}}
      onShowFolder={() => {}}
      parts={{ renderKey: () => '' }}
    />
  )
}
