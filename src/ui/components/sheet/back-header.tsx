import type { ReactNode, Ref } from 'react'
import { PageHeader, PageHeaderIcon, PageTitle } from '../inputs/page-header.tsx'
import styles from './back-header.module.css'

export interface BackHeaderProps {
  ariaLabel: string
  backLabel: string
  onBack: () => void
  title: ReactNode
  right?: ReactNode
  /** With a `titleTabIndex` of -1, the title can take the focus when the view comes. */
  titleRef?: Ref<HTMLHeadingElement>
  titleTabIndex?: number
}

/** The header of a view that a phone shows in place of the one before. */
export const BackHeader = ({
  ariaLabel,
  backLabel,
  onBack,
  title,
  right,
  titleRef,
  titleTabIndex,
}: BackHeaderProps) => (
  <PageHeader data-slot="back-header" aria-label={ariaLabel} edgeAbove className={styles.header}>
    <PageHeaderIcon label={backLabel} onClick={onBack} />
    <PageTitle ref={titleRef} tabIndex={titleTabIndex} className={styles.title}>
      {title}
    </PageTitle>
    {right}
  </PageHeader>
)
