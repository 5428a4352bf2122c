import { Fragment, type CSSProperties, type ReactNode, type Ref } from 'react'
import { iconClass, type IconComponent } from '../primitives/icons/icon-class.ts'
import styles from './drop-bar.module.css'

export interface DropChip {
  dropKey: string
  /** A line stands between chips of different groups. */
  group: string
  icon: IconComponent
  label: string
}

export interface DropBarProps {
  chips: readonly DropChip[]
  caption?: string | undefined
  /** The chip under the pointer. */
  hotKey?: string | null | undefined
  style?: CSSProperties
  ref?: Ref<HTMLDivElement>
}

/** Where what is being dragged can be dropped. It isn't read out: the keyboard reaches the same by a menu. */
export const DropBar = ({ chips, caption, hotKey = null, ...props }: DropBarProps) => (
  <div data-slot="drop-bar" data-drop-bar="" aria-hidden {...props} className={styles.bar}>
    {caption && <span className={styles.caption}>{caption}</span>}
    {chips.map(({ dropKey, group, icon: Icon, label }, index) => (
      <Fragment key={dropKey}>
        {index > 0 && group !== chips[index - 1]?.group && (
          <span data-slot="drop-bar-divider" className={styles.divider} />
        )}
        <DropBarChip dropKey={dropKey} hot={dropKey === hotKey}>
          <Icon className={iconClass()} />
          {label}
        </DropBarChip>
      </Fragment>
    ))}
  </div>
)

export const DropBarChip = ({ dropKey, hot, children }: { dropKey: string; hot: boolean; children: ReactNode }) => (
  <span data-drop-key={dropKey} data-hot={hot ? '' : undefined} className={styles.chip}>
    {children}
  </span>
)
