import { Columns2, PanelRight, SquareArrowOutUpRight } from 'lucide-react'
import type { Translator } from '#contract/messages/translator.ts'
import { entriesOf, type MenuEntry } from '../menu-section.ts'

interface OpenCallbacks {
  onOpen: (mode: 'preview' | 'split') => void
  /** The page has room for a second pane. */
  canSplit: boolean
  onOpenBeside?: (() => void) | undefined
}

/** The entries that open a task's resource, here or in a second pane. */
export const openEntries = (t: Translator, { onOpen, canSplit, onOpenBeside }: OpenCallbacks): MenuEntry[] =>
  entriesOf(
    {
      id: 'open',
      type: 'action',
      label: t('taskDetail.action.open'),
      icon: SquareArrowOutUpRight,
      onSelect: () => onOpen('preview'),
    },
    canSplit && {
      id: 'open-to-side',
      type: 'action',
      label: t('taskDetail.action.openToTheSide'),
      icon: Columns2,
      onSelect: () => onOpen('split'),
    },
    onOpenBeside && {
      id: 'open-beside',
      type: 'action',
      label: t('taskDetail.action.openBeside'),
      icon: PanelRight,
      onSelect: onOpenBeside,
    },
  )
