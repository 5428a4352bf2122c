import { ChevronRight } from 'lucide-react'
import { createContext, Fragment, use, useEffect, useEffectEvent, type ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { holdUnsavedWork } from '#ui/foundation/unsaved-work.ts'
import styles from './frame.module.css'
import { cleanSubpage, type SubpageState } from './unsaved-guard.ts'

/** What the frame gives to the subpages in it. */
export interface SubpagePlacement {
  /** Where the page's title stands otherwise. */
  introSlot: HTMLElement | null
  /** Every way out of a subpage goes through it, as it asks about unsaved changes first. */
  requestBack: (go: () => void) => void
  unsavedConfirm: ReactNode
  onSubpageChange: (state: SubpageState) => void
  /** The frame names the page after it; null when it is gone. */
  nameSubpage: (name: string | null) => void
}

export const SubpageContext = createContext<SubpagePlacement | null>(null)

/** Reports a subpage's edits for as long as it is open. */
export function useSubpage(onChange: (state: SubpageState) => void, { dirty, save }: SubpageState): void {
  const canSave = save !== null
  const runSave = useEffectEvent(async () => (await save?.()) ?? false)
  const report = useEffectEvent(onChange)
  useEffect(() => {
    report({ dirty, save: canSave ? () => runSave() : null })
    return dirty ? holdUnsavedWork() : undefined
  }, [dirty, canSave])
  useEffect(() => () => report(cleanSubpage), [])
}

interface SubpageWays {
  /** The pages above it, each with the way back there. */
  ancestors: readonly { label: string; onSelect: () => void }[]
}

interface SubpageHeaderProps extends SubpageWays {
  placement: Pick<SubpagePlacement, 'introSlot' | 'requestBack' | 'unsavedConfirm'>
  title: string
}

export function SubpageHeader({ placement, title, ancestors }: SubpageHeaderProps) {
  const { introSlot, requestBack, unsavedConfirm } = placement
  const header = (
    <div className={introSlot ? styles.subpageTitle : styles.subpageHeader}>
      {ancestors.map(({ label, onSelect }) => (
        <Fragment key={label}>
          <button type="button" className={styles.ancestor} onClick={() => requestBack(onSelect)}>
            {label}
          </button>
          <ChevronRight aria-hidden />
        </Fragment>
      ))}
      <span className={styles.subpageName}>{title}</span>
    </div>
  )
  return (
    <>
      {introSlot ? createPortal(header, introSlot) : header}
      {unsavedConfirm}
    </>
  )
}

export interface SubpageProps extends SubpageWays {
  title: string
  /** The subpage holds edits that would be lost. */
  dirty?: boolean
  /** Left out while they can't be saved: then nobody is offered to. */
  save?: (() => Promise<boolean>) | null
  children: ReactNode
}

/** A view inside a settings page, such as an editor. It takes the place of the page's title, and is never left with unsaved edits. */
export function Subpage({ title, dirty = false, save = null, children, ancestors }: SubpageProps) {
  const placement = use(SubpageContext)
  if (!placement) throw new Error('A Subpage stands on a settings page')
  useSubpage(placement.onSubpageChange, { dirty, save })
  const name = useEffectEvent(placement.nameSubpage)
  useEffect(() => name(title), [title])
  useEffect(() => () => name(null), [])
  return (
    <>
      <SubpageHeader ancestors={ancestors} placement={placement} title={title} />
      {children}
    </>
  )
}
