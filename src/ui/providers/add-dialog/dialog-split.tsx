import type { ReactNode } from 'react'
import { Group, Panel, Separator } from 'react-resizable-panels'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './add-dialog.module.css'

/** A double click on the border gives the preview its first size back. */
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
  const t = useTranslation()
  return (
    <Group orientation="horizontal" className={styles.split}>
      <Panel id={`${panelId}-list`} className={mergeClassNames(styles.list, listClassName)}>
        {list}
      </Panel>
      {preview && (
        <>
          <Separator aria-label={t('layout.sash.resize')} className={styles.separator} />
          <Panel
            id={`${panelId}-preview`}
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
