import * as ContextMenuToolkit from '@radix-ui/react-context-menu'
import * as DropdownMenuToolkit from '@radix-ui/react-dropdown-menu'
import { createContext, use, useCallback, useRef, useMemo, useState, type ReactNode, type RefObject } from 'react'
import {
  ContextCapture,
  isSameBridge,
  type ContextBridge,
  type ToolkitScope,
} from '../primitives/layers/context-bridge.tsx'
import { LayerCloseContext } from '../primitives/layers/layer-contexts.ts'
import { useTriggerRecord, type TriggerRecord } from '../primitives/layers/trigger-relay.tsx'
import { applyKeyboardModeToBridge } from './keyboard-mode.ts'

/** What a menu's parts are given as the toolkit's scope property. */
export interface MenuScope {
  readonly __scopeDropdownMenu?: ToolkitScope
  readonly __scopeContextMenu?: ToolkitScope
}

/** The toolkit's root of one menu, for the parts that stand beside it. */
export interface MenuRoot {
  bridge: ContextBridge
  scope: MenuScope
}

type ReportRoot = (root: MenuRoot) => void

const useDropdownMenuScope = DropdownMenuToolkit.createDropdownMenuScope()
const useContextMenuScope = ContextMenuToolkit.createContextMenuScope()

export function DropdownMenuRoot({
  onRoot,
  ...props
}: Omit<DropdownMenuToolkit.DropdownMenuProps, 'children'> & { onRoot: ReportRoot }) {
  const scope: MenuScope = useDropdownMenuScope(undefined)
  return (
    <DropdownMenuToolkit.Root {...scope} {...props}>
      <MenuRootCapture scope={scope} onRoot={onRoot} />
    </DropdownMenuToolkit.Root>
  )
}

export function ContextMenuRoot({
  onRoot,
  ...props
}: Omit<ContextMenuToolkit.ContextMenuProps, 'children'> & { onRoot: ReportRoot }) {
  const scope: MenuScope = useContextMenuScope(undefined)
  return (
    <ContextMenuToolkit.Root {...scope} {...props}>
      <MenuRootCapture scope={scope} onRoot={onRoot} />
    </ContextMenuToolkit.Root>
  )
}

/** Stands in a toolkit's root and hands it out. */
export function MenuRootCapture({ scope, onRoot }: { scope: MenuScope; onRoot: ReportRoot }) {
  const isFirst = useRef(true)
  return (
    <ContextCapture
      scope={scope.__scopeDropdownMenu ?? scope.__scopeContextMenu}
      onCapture={(bridge) => {
        if (isFirst.current) applyKeyboardModeToBridge(bridge)
        isFirst.current = false
        onRoot({ bridge, scope })
      }}
    />
  )
}

export interface Menu {
  isOpen: boolean
  requestOpen: (open: boolean) => void
  /** Brings the toolkit's root ahead of opening. */
  mount: () => void
  /** Null until the menu has been open, or somebody has called `mount`. */
  root: MenuRoot | null
  trigger: RefObject<TriggerRecord>
}

const MenuContext = createContext<Menu | null>(null)

export function useMenu(): Menu {
  const menu = use(MenuContext)
  if (!menu) throw new Error('The parts of a menu stand in a DropdownMenu or a ContextMenu')
  return menu
}

/** For the toolkit's parts inside a menu's content. */
export const useMenuScope = (): MenuScope | undefined => use(MenuContext)?.root?.scope

export interface MenuProps {
  /** The owner's word on whether the menu is open; the menu keeps its own when it is missing. */
  open?: boolean | undefined
  onOpenChange?: ((open: boolean) => void) | undefined
  modal?: boolean
  dir?: 'ltr' | 'rtl'
  children?: ReactNode
}

interface LazyMenuProps extends MenuProps {
  Root: typeof DropdownMenuRoot | typeof ContextMenuRoot
}

/** A page has hundreds of menus and opens few: the toolkit's root comes with the first opening, and stays. */
export function LazyMenu({ Root, open, onOpenChange, modal = false, children, ...props }: LazyMenuProps) {
  const [ownOpen, setOwnOpen] = useState(false)
  const [isMounted, setMounted] = useState(false)
  const [root, setRoot] = useState<MenuRoot | null>(null)
  const trigger = useTriggerRecord()
  const isOpen = open ?? ownOpen
  if (isOpen && !isMounted) setMounted(true)

  const isControlled = open !== undefined
  const requestOpen = useCallback(
    (next: boolean) => {
      if (!isControlled) setOwnOpen(next)
      onOpenChange?.(next)
    },
    [isControlled, onOpenChange],
  )
  const menu = useMemo<Menu>(
    () => ({ isOpen, requestOpen, mount: () => setMounted(true), root, trigger }),
    [isOpen, requestOpen, root, trigger],
  )
  const close = useMemo(() => (isOpen ? () => requestOpen(false) : null), [isOpen, requestOpen])
  const takeRoot = useCallback(
    (next: MenuRoot) => setRoot((known) => (known && isSameBridge(known.bridge, next.bridge) ? known : next)),
    [],
  )

  return (
    <MenuContext value={menu}>
      <LayerCloseContext value={close}>
        {isMounted && <Root {...props} modal={modal} open={isOpen} onOpenChange={requestOpen} onRoot={takeRoot} />}
        {children}
      </LayerCloseContext>
    </MenuContext>
  )
}
