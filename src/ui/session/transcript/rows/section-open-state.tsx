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
  /** The section that contains the current match. */
  matchOpenId?: string | null | undefined
  /** The searched text. */
  query?: string | undefined
  /** The section that contains the quote to show. */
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
 * Remembers which sections inside are open, also while their rows aren't on the page, and opens those that contain a
 * target. A new target renders only the sections that it concerns.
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

/** The surrounding scope. Without one, each section remembers its own state. */
function useSectionScope(): SectionScope {
  const own = useNewScope(undefined)
  return use(SectionScopeContext) ?? own
}

interface SectionOptions {
  /** The key under which the state is remembered, when it isn't the section's id. */
  storeKey?: string
  /** Whether the section is open until somebody opens or closes it. */
  defaultOpen?: boolean
  /** The ids of the sections inside. */
  inner?: readonly string[]
}

/** The attributes by which the search finds a section's content. */
export interface SegmentAttributes {
  'data-chat-search-segment'?: string
}

const none: readonly string[] = []

/**
 * The open state of a section: `const [isOpen, setOpen, segment] = useSectionOpenState(entry.id)`. Spread `segment` on
 * the element with the section's content.
 */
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

/** Whether a target is in this section, for sections that keep their own state. */
export function useIsTarget(openId: string): boolean {
  const { targets } = useSectionScope()
  return useSyncExternalStore(targets.subscribe, () => targets.isTarget([openId]))
}

/** Whether a target is in the hidden part of a long text. */
export function useHiddenTarget(sectionId: string, hiddenText: () => string): boolean {
  const { targets } = useSectionScope()
  return useSyncExternalStore(targets.subscribe, () => targets.needs(sectionId, () => foldText(hiddenText())))
}
