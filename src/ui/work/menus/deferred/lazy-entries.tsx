import { Suspense, type ReactElement, type ReactNode } from 'react'
import { trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'
import { CrashBoundary } from '#ui/shell/frame/crash-boundary.tsx'
import type { MenuParts } from '#ui/components/menus/menu-kinds.ts'
import type { DeferredContent as Content, DeferredEntry } from '../menu-section.ts'

const WorktreeMenuEntry = trackLazyResidency(() => import('./worktree-entries.tsx'), 'WorktreeMenuEntry')
const DeferredSubmenuContent = trackLazyResidency(() => import('./submenu-content.tsx'), 'DeferredSubmenuContent')

/** Loads an entry's code when the menu opens. Meanwhile, and when that fails, the menu shows only its other entries. */
const Deferred = ({ children }: { children: ReactNode }) => (
  <CrashBoundary fallback={() => null}>
    <Suspense fallback={null}>{children}</Suspense>
  </CrashBoundary>
)

/** `separated`: draw a separator above the entry, if it shows anything. */
export const renderWorktreeMenuEntry = (
  entry: { id: string } & DeferredEntry,
  parts: MenuParts,
  separated: boolean,
): ReactElement => (
  <Deferred key={entry.id}>
    <WorktreeMenuEntry entry={entry} parts={parts} separated={separated} />
  </Deferred>
)

export const DeferredContent = (props: { content: Content; parts: MenuParts; closeMenu: () => void }) => (
  <Deferred>
    <DeferredSubmenuContent {...props} />
  </Deferred>
)
