import {
  createContext,
  use,
  useCallback,
  useLayoutEffect,
  useMemo,
  useState,
  useSyncExternalStore,
  type ReactNode,
} from 'react'
import { foldText, needleOf } from '../search/fold-text.ts'
import { createOpenStates, TargetedSections, type OpenStates } from './open-states.ts'

interface SectionScope {
  store: OpenStates
  targets: TargetedSections
}

const SectionScopeContext = createContext<SectionScope | null>(null)

export interface OpenStateScopeProps {
  /** The section that holds what the search has come to. */
  matchOpenId?: string | null | undefined
  /** What is searched for. */
  query?: string | undefined
  /** The section that holds the quote that the person wants to see. */
  quoteOpenId?: string | null | undefined
  store?: OpenStates | undefined
  children: ReactNode
}

const useNewScope = (store: OpenStates | undefined): SectionScope => {
  const [own] = useState(createOpenStates)
  const [targets] = useState(() => new TargetedSections())
  return useMemo(() => ({ store: store ?? own, targets }), [store, own, targets])
}

/**
 * Keeps the sections inside as they were opened, though their rows leave the page, and opens those that hold a target.
 * Only the sections that a new target concerns are drawn anew.
 */
export function OpenStateScope({
  matchOpenId = null,
  query = '',
  quoteOpenId = null,
  store,
  children,
}: OpenStateScopeProps) {
  const scope = useNewScope(store)
  useLayoutEffect(
    () => scope.targets.set({ matchOpenId, needle: needleOf(query), quoteOpenId }),
    [scope, matchOpenId, query, quoteOpenId],
  )
  return <SectionScopeContext value={scope}>{children}</SectionScopeContext>
}

/** Of the scope around it; a section without one remembers for itself. */
function useSectionScope(): SectionScope {
  const own = useNewScope(undefined)
  return use(SectionScopeContext) ?? own
}

interface SectionOptions {
  /** By which the state is remembered, when that is not the section's id. */
  storeKey?: string
  /** As long as nobody has opened or closed it. */
  defaultOpen?: boolean
  /** Ids of the sections inside. */
  inner?: readonly string[]
}

/** By which the search in the conversation finds a section. */
export interface SegmentAttributes {
  'data-chat-search-segment'?: string
}

const none: readonly string[] = []

/** `const [isOpen, setOpen, segment] = useSectionOpenState(entry.id)`; the section's content carries `segment`. */
export function useSectionOpenState(
  openId: string,
  { storeKey = openId, defaultOpen = false, inner = none }: SectionOptions = {},
): [boolean, (open: boolean) => void, SegmentAttributes] {
  const { store, targets } = useSectionScope()
  const subscribe = useCallback((listener: () => void) => store.subscribe(storeKey, listener), [store, storeKey])
  const stored = useSyncExternalStore(subscribe, () => store.isOpen(storeKey))
  const isTarget = useSyncExternalStore(
    targets.subscribe,
    () => targets.isTarget([openId]) || (inner.length > 0 && targets.isTarget(inner)),
  )
  const wasOpened = useSyncExternalStore(targets.subscribe, () => targets.isOpened(storeKey))
  useLayoutEffect(() => {
    if (isTarget) targets.markOpened(storeKey, true)
  }, [isTarget, targets, storeKey])
  const setOpen = useCallback(
    (open: boolean) => {
      if (!open) targets.markOpened(storeKey, false)
      store.set(storeKey, open)
    },
    [store, targets, storeKey],
  )
  const segment = useMemo(() => ({ 'data-chat-search-segment': openId }), [openId])
  return [(stored ?? defaultOpen) || wasOpened, setOpen, segment]
}

/** Whether something is looked for in a section that remembers for itself whether it is open. */
export function useIsTarget(openId: string): boolean {
  const { targets } = useSectionScope()
  return useSyncExternalStore(targets.subscribe, () => targets.isTarget([openId]))
}

/** Whether something that is looked for lies in the part of a long text that isn't shown. */
export function useHiddenTarget(sectionId: string, hiddenText: () => string): boolean {
  const { targets } = useSectionScope()
  return useSyncExternalStore(targets.subscribe, () => targets.needs(sectionId, () => foldText(hiddenText())))
}
