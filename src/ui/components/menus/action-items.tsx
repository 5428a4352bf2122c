import { Check, RefreshCw } from 'lucide-react'
import { useEffect, useRef, useState, type ComponentType } from 'react'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { announceText } from '../primitives/announce-text.ts'
import { useCopiedFlag } from '../primitives/clipboard/use-copied-flag.ts'
import { iconClass, type IconComponent } from '../primitives/icons/icon-class.ts'
import { spinning } from '../primitives/status/spinner.tsx'
import type { MenuItemProps } from './menu-parts.tsx'

interface AsyncActionMenuItemProps {
  /** The item of the menu around it: a dropdown's, or that of a context menu. */
  Item: ComponentType<MenuItemProps>
  label: string
  run: () => Promise<unknown>
  closeMenu: () => void
}

/** Keeps its menu open until the action is over, and starts no second one meanwhile. */
export function AsyncActionMenuItem({ Item, label, run, closeMenu }: AsyncActionMenuItemProps) {
  const [isRunning, setRunning] = useState(false)
  const current = useRef<symbol>(undefined)
  useEffect(() => () => void (current.current = undefined), [])

  async function start() {
    if (current.current) return
    const own = Symbol(label)
    current.current = own
    setRunning(true)
    // Whoever gives the action tells of its failure.
    await Promise.allSettled([run()])
    if (current.current !== own) return
    current.current = undefined
    setRunning(false)
    closeMenu()
  }
  return (
    <Item
      aria-busy={isRunning}
      onSelect={(event) => {
        event.preventDefault()
        void start()
      }}
    >
      <RefreshCw aria-hidden className={iconClass(undefined, isRunning && spinning)} />
      {label}
    </Item>
  )
}

export interface CopyValueItem {
  label: string
  icon?: IconComponent | undefined
  shortcut?: string | undefined
  disabled?: boolean | undefined
  text: () => string | undefined | Promise<string | undefined>
}

/** Says so when the text is in the clipboard; its menu stays open. */
export function CopyValueMenuItem({ Item, item }: { Item: ComponentType<MenuItemProps>; item: CopyValueItem }) {
  const t = useTranslation()
  const flag = useCopiedFlag()
  const Icon = flag.copied ? Check : item.icon
  async function copyValue() {
    const text = await item.text()
    if (text !== undefined && (await flag.copy(text))) announceText(t('toast.copied'))
  }
  return (
    <Item
      shortcut={item.shortcut}
      disabled={item.disabled}
      onSelect={(event) => {
        event.preventDefault()
        logFailure('copying from a menu', copyValue())
      }}
    >
      {Icon && <Icon aria-hidden className={iconClass()} />}
      {flag.copied ? t('toast.copied') : item.label}
    </Item>
  )
}
