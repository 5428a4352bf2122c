import type { ReactNode } from 'react'
import { Group, Panel, Separator, usePanelRef } from 'react-resizable-panels'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import styles from './add-dialog.module.css'

const previewSize = { first: '32%', least: '22%', most: '50%' }

interface AddDialogSplitProps {
  panelId: string
  listClassName?: string | undefined
  list: ReactNode
  /** Nothing where it has no room. */
  preview: ReactNode
}

/** What can be picked, and beside it what the highlighted one looks like. */
export function AddDialogSplit({ panelId, listClassName, list, preview }: AddDialogSplitProps) {
  const previewPane = usePanelRef()
  return (
    <Group orientation="horizontal" className={styles.split}>
      <Panel id={`${panelId}-list`} className={mergeClassNames(styles.list, listClassName)}>
        {list}
      </Panel>
      {preview && (
        <>
          <Separator
            className={styles.separator}
            onDoubleClick={() => previewPane.current?.resize(previewSize.first)}
          />
          <Panel
            id={`${panelId}-preview`}
            panelRef={previewPane}
            defaultSize={previewSize.first}
            minSize={previewSize.least}
            maxSize={previewSize.most}
          >
            <div className={styles.preview}>{preview}</div>
          </Panel>
        </>
      )}
    </Group>
  )
}
