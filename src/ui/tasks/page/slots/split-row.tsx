import { Fragment, type ReactNode } from 'react'
import { Group, Panel, Separator } from 'react-resizable-panels'
import { layoutChanges } from '#ui/components/panes/stored-layout.ts'
import { useStoredPanelSizes } from '#ui/shell/panels/stored-panel-sizes.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './slots.module.css'

interface SplitRowProps {
  /** Panes of the same split keep their sizes while the page is open. */
  splitId: string
  paneIds: readonly string[]
  render: (index: number, isLast: boolean) => ReactNode
}

/** Panes side by side, whose borders can be moved. */
export function SplitRow({ splitId, paneIds, render }: SplitRowProps) {
  const t = useTranslation()
  const { weights, onResize } = useStoredPanelSizes(`task-split:${splitId}`, paneIds)
  const total = paneIds.reduce((sum, id) => sum + (weights[id] ?? 0), 0)
  const isComplete = paneIds.every((id) => weights[id] !== undefined)
  return (
    <Group
      orientation="horizontal"
      className={styles.panels}
      // A pane that is alone has all the room. Kept, that would leave less and less to the next one beside it.
      onLayoutChanged={(sizes, { isUserInteraction }) => {
        if (!isUserInteraction) return
        onResize(sizes)
        layoutChanges.call()
      }}
    >
      {paneIds.map((id, index) => (
        <Fragment key={id}>
          {index > 0 && <Separator aria-label={t('layout.sash.resize')} className={styles.separator} />}
          <Panel
            id={id}
            minSize={`${Math.min(20, 80 / paneIds.length)}%`}
            className={styles.panel}
            {...(isComplete && { defaultSize: `${(weights[id]! / total) * 100}%` })}
          >
            {render(index, index === paneIds.length - 1)}
          </Panel>
        </Fragment>
      ))}
    </Group>
  )
}
