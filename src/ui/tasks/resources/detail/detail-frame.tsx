import { FileQuestion } from 'lucide-react'
import type { ReactNode, Ref } from 'react'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { overlineLabel } from '#ui/components/primitives/text/overline.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { ResourceRename } from '../actions/use-resource-rename.ts'
import styles from './detail.module.css'
import { DetailTitle } from './detail-title.tsx'
import type { DetailTitleRow } from './title-row.ts'

export interface DetailFrameProps {
  /** Absent for a resource without a header of its own. */
  title?: string
  titleRow?: DetailTitleRow | undefined
  rename?: ResourceRename | undefined
  subtitle?: ReactNode
  actions?: ReactNode
  /** Code can put the focus on the body; Tab passes it. */
  focusableBody?: boolean
  bodyRef?: Ref<HTMLDivElement>
  bodyClassName?: string | undefined
  children: ReactNode
}

type DetailHeaderProps = Pick<DetailFrameProps, 'titleRow' | 'rename' | 'subtitle' | 'actions'> & { title: string }

export const DetailHeader = ({ subtitle, ...title }: DetailHeaderProps) => (
  <header className={styles.header}>
    <DetailTitle {...title} />
    {subtitle && <p className={styles.subtitle}>{subtitle}</p>}
  </header>
)

/** The header of a resource, and below it what the resource holds, which scrolls. */
export const DetailFrame = ({
  title,
  titleRow,
  rename,
  subtitle,
  actions,
  focusableBody = false,
  bodyRef,
  bodyClassName,
  children,
}: DetailFrameProps) => (
  <section className={styles.frame}>
    {title !== undefined && (
      <DetailHeader title={title} titleRow={titleRow} rename={rename} actions={actions} subtitle={subtitle} />
    )}
    <div
      ref={bodyRef}
      data-slot="detail-body"
      tabIndex={focusableBody ? -1 : undefined}
      className={mergeClassNames(styles.body, bodyClassName)}
    >
      {children}
    </div>
  </section>
)

export const DetailFields = ({ children }: { children: ReactNode }) => <dl className={styles.fields}>{children}</dl>

interface DetailFieldProps {
  label: string
  /** The fact takes a whole row. */
  wide?: boolean
  children: ReactNode
}

export const DetailField = ({ label, wide = false, children }: DetailFieldProps) => (
  <div className={mergeClassNames(styles.field, wide && styles.wide)}>
    <dt className={overlineLabel}>{label}</dt>
    <dd>{children}</dd>
  </div>
)

/** Stands where a resource was that the task no longer has. */
export function DetailEmptyState({ actions }: { actions?: ReactNode }) {
  const t = useTranslation()
  return (
    <div className={styles.notice}>
      <FileQuestion aria-hidden />
      <h2>{t('taskDetail.empty.title')}</h2>
      <p>{t('taskDetail.empty.hint')}</p>
      {actions}
    </div>
  )
}
