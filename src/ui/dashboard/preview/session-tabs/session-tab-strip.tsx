import { Archive, MessagesSquare } from 'lucide-react'
import { useEffect, useMemo, useState, type KeyboardEvent, type ReactNode } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useScrollEdges } from '#ui/components/primitives/scroll-edges.ts'
import fades from '#ui/components/primitives/scroll-fade.module.css'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { TabCloseButton } from '#ui/session/workspace/strips/strip-tab.tsx'
import { SessionStatusDot } from '#ui/tasks/page/rail/session-status-dot.tsx'
import { useFocusNeighbourAfterRemoval } from '#ui/dashboard/panels/use-focus-neighbour.ts'
import { liveTabId } from './session-target.ts'
import type { SessionPreviewTab } from './session-tabs.ts'
import styles from './session-tabs.module.css'

interface SessionTabStripProps {
  /** The session that the task shows without anybody choosing one. */
  own: SessionRecord | undefined
  sessions: readonly SessionRecord[]
  tabs: readonly SessionPreviewTab[]
  activeId: string | undefined
  panelId: string
  onActivate: (id: string | undefined) => void
  onClose: (id: string) => void
}

const tabAttribute = 'data-session-tab'

/** The task's own session, and the others that the person has opened beside it. */
export function SessionTabStrip(props: SessionTabStripProps) {
  const { own, sessions, tabs, activeId, panelId, onActivate, onClose } = props
  const t = useTranslation()
  const [strip, setStrip] = useState<HTMLElement | null>(null)
  const edges = useScrollEdges(strip, 'x', strip?.lastElementChild)
  useEffect(() => {
    strip?.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }, [strip, activeId])

  const keys = useMemo(() => ['', ...tabs.map(({ id }) => id)], [tabs])
  const focusNeighbour = useFocusNeighbourAfterRemoval(keys, (neighbour) =>
    strip?.querySelector<HTMLElement>(`[${tabAttribute}="${CSS.escape(neighbour ?? '')}"]`)?.focus(),
  )
  function closeTab(id: string) {
    focusNeighbour.mark(id)
    onClose(id)
  }
  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    const all = [...event.currentTarget.querySelectorAll<HTMLElement>(`[${tabAttribute}]`)]
    const place = all.findIndex((tab) => tab === event.target)
    if (place < 0 || event.altKey || event.ctrlKey || event.metaKey) return
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
    const next = step ? (place + step) % all.length : { Home: 0, End: -1 }[event.key]
    const id = all[place]!.getAttribute(tabAttribute)
    if (next !== undefined) {
      const tab = all.at(next)!
      tab.focus()
      onActivate(tab.getAttribute(tabAttribute) || undefined)
    } else if (event.key === 'Delete' && id) {
      closeTab(id)
    } else return
    event.preventDefault()
  }
  const draw = (id: string, title: string, mark: ReactNode) => {
    const isSelected = id === (activeId ?? '')
    return (
      <span key={id} role="presentation" data-selected={isSelected || undefined} className={styles.tab}>
        <TruncationTooltip content={title}>
          <button
            type="button"
            role="tab"
            {...{ [tabAttribute]: id }}
            aria-selected={isSelected}
            aria-controls={isSelected ? panelId : undefined}
            tabIndex={isSelected ? 0 : -1}
            className={styles.name}
            onClick={() => onActivate(id || undefined)}
          >
            {mark}
            <span>{title}</span>
          </button>
        </TruncationTooltip>
        {id && <TabCloseButton onClose={() => closeTab(id)} />}
      </span>
    )
  }
  return (
    // oxlint-disable-next-line jsx-a11y/interactive-supports-focus -- its tabs take the focus
    <div
      ref={setStrip}
      role="tablist"
      aria-label={t('taskPreview.sessions')}
      data-overflow-start={edges.start || undefined}
      data-overflow-end={edges.end || undefined}
      className={mergeClassNames(styles.strip, fades.fade)}
      onKeyDown={onKeyDown}
    >
      {own && draw('', own.label, <SessionStatusDot session={own} />)}
      {tabs.map(({ id, kind, title }) => {
        const session = sessions.find((each) => liveTabId(each.id) === id)
        if (session) return draw(id, session.label, <SessionStatusDot session={session} />)
        const Icon = kind === 'archived' ? Archive : MessagesSquare
        return draw(id, title || t('continueExternal.untitled'), <Icon aria-hidden className={iconClass('sm')} />)
      })}
    </div>
  )
}
