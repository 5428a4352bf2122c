/*
 * Lays out the settings: a sidebar with search and navigation next to the page that the router's
 * outlet renders. The content element is kept in state, and once it is there the hooks for
 * scrolling, focus, timing and the section in view begin their work on it. One guard for unsaved
 * edits belongs to the layout. Subpages get it through `SubpageContext`, code outside of this tree
 * reads it from `shownGuard`, and the router's blocker asks it before a navigation goes through.
 */
import { Link, Outlet, useBlocker, useLocation, useRouterState } from '@tanstack/react-router'
import { ChevronLeft, X } from 'lucide-react'
import { use, useCallback, useEffect, useEffectEvent, useMemo, useState } from 'react'
import { recordOf } from '#common/json/read.ts'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import { usePages } from '#ui/foundation/routes/page-directory.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { SettingsSearch } from '../search/settings-search.tsx'
import { useRevealSettingAnchor } from '../search/use-reveal-setting-anchor.ts'
import { useSettingsAnchorScroll } from '../search/use-settings-anchor-scroll.ts'
import { CrashBoundary } from '#ui/shell/frame/crash-boundary.tsx'
import { renderCrashFallback } from '#ui/shell/frame/crash-fallback.tsx'
import styles from '#ui/components/settings/frame.module.css'
import { SettingsNavigation } from './navigation.tsx'
import { SettingsPageHeader } from './page-header.tsx'
import { SubpageContext, type SubpagePlacement } from '#ui/components/settings/subpage.tsx'
import { SettingsSurfaceContext } from './surface.ts'
import { UnsavedConfirm } from './unsaved-confirm.tsx'
import { createUnsavedGuard, shownGuard } from '#ui/components/settings/unsaved-guard.ts'
import { useFrameTimings } from './use-frame-timings.ts'
import { useSectionInView } from './use-section-in-view.ts'

/** What stands around every settings page. */
export function SettingsLayout() {
  const t = useTranslation()
  const { leave } = use(SettingsSurfaceContext)
  const location = useLocation()
  const pages = usePages().settings.listPages()
  // Undefined when no listed page has exactly this path. A compact layout then shows the list
  // alone.
  const page = pages.find(({ path }) => path === location.pathname)
  const view = recordOf(location.search)?.view
  const isCompact = useCompactLayout()

  // State and not a ref: the element comes and goes with the compact layout, and the hooks below
  // need a render to notice it.
  const [container, setContainer] = useState<HTMLElement | null>(null)
  // Sections that lie within another are left out, so the navigation is only told of outer ones.
  const sectionInView = useSectionInView(
    container,
    useMemo(() => page?.sections.filter(({ within }) => !within).map(({ id }) => id) ?? [], [page]),
  )
  useFrameTimings(container, pages.length)
  useFirstContent()
  // A location whose state says `leave` keeps the focus where it is.
  useFirstFocus(container, location.state.uiFocus === 'leave')

  const { placement, subpage, setIntroSlot } = useSubpagePlacement()
  useSettingsAnchorScroll(container)
  const reveal = useRevealSettingAnchor()
  // Does nothing while no content element is mounted, as when a compact layout shows only the
  // list.
  const scrollTo = (sectionId: string) => container && void reveal(container, sectionId)

  // A wide layout shows both columns. A compact one shows exactly one: the content when a page is
  // found, otherwise the list.
  const showsList = !isCompact || !page
  return (
    <div className={styles.settings}>
      {showsList && (
        <aside className={styles.sidebar}>
          <header className={styles.sidebarHeader}>
            <h1>{t('settings.title')}</h1>
            {leave && (
              <IconButton label={t('settings.close')} onClick={leave}>
                <X aria-hidden />
              </IconButton>
            )}
          </header>
          <SettingsSearch>
            <SettingsNavigation
              pages={pages}
              current={page}
              hash={location.hash}
              sectionInView={sectionInView}
              view={typeof view === 'string' ? view : undefined}
              compact={isCompact}
              onScrollTo={scrollTo}
            />
          </SettingsSearch>
        </aside>
      )}
      {!(isCompact && !page) && (
        <div ref={setContainer} tabIndex={-1} className={styles.content}>
          <div className={styles.column}>
            {isCompact && (
              <Link to={'/settings' as string} className={styles.toList}>
                <ChevronLeft aria-hidden />
                {t('settings.title')}
              </Link>
            )}
            <SubpageContext value={placement}>
              {page && <SettingsPageHeader page={page} showTitle subpage={subpage} introSlot={setIntroSlot} />}
              <CrashBoundary resetKey={location.pathname} fallback={renderCrashFallback}>
                <Outlet />
              </CrashBoundary>
            </SubpageContext>
          </div>
        </div>
      )}
    </div>
  )
}

function useFirstContent() {
  const { onFirstContent } = use(SettingsSurfaceContext)
  // Idle alone doesn't suffice, because a router that has not resolved any location yet can be
  // idle too.
  const isShown = useRouterState({ select: ({ status, resolvedLocation }) => status === 'idle' && !!resolvedLocation })
  // As an effect event it calls the newest `onFirstContent`, and a new callback doesn't run the
  // effect again.
  const tell = useEffectEvent(() => onFirstContent?.())
  useEffect(() => {
    if (isShown) tell()
  }, [isShown])
}

/** Who opens the settings by a key was in the page beneath, which nobody can use now. */
function useFirstFocus(content: HTMLElement | null, isLeft: boolean) {
  const focus = useEffectEvent(() => {
    const focused = document.activeElement
    // Focus within an inert part counts as nowhere, since keys have no use there. Focus on a
    // usable element, such as a search field, is left alone.
    const isNowhere = !focused || focused === document.body || focused.closest('[inert]') !== null
    if (isNowhere && !isLeft) content?.focus({ preventScroll: true })
  })
  // Runs again when the content element changes. While it is null, the optional call above does
  // nothing.
  useEffect(() => focus(), [content])
}

/** Keeps edits of a subpage from every way out: links, the history, and the end of the settings. */
function useSubpagePlacement() {
  // Passed as an initializer, so that one guard lasts as long as the layout and its callbacks keep
  // their identity.
  const [guard] = useState(createUnsavedGuard)
  const [subpage, nameSubpage] = useState<string | null>(null)
  const [introSlot, setIntroSlot] = useState<HTMLElement | null>(null)
  useEffect(() => {
    // Lets the overlay's way out find this guard. Taking it back on unmount keeps others from
    // asking a guard whose dialog is gone.
    shownGuard.set(guard)
    return () => shownGuard.set(null)
  }, [guard])

  // The router reads true as "stay here". Clean edits answer false at once; dirty ones answer with
  // a promise that holds the navigation until the guard calls back: the first callback lets it go
  // (false), the second blocks it (true).
  const shouldBlockFn = useCallback(
    () =>
      guard.isDirty() &&
      new Promise<boolean>((resolve) =>
        guard.request(
          () => resolve(false),
          () => resolve(true),
        ),
      ),
    [guard],
  )
  useBlocker({ shouldBlockFn, enableBeforeUnload: false })

  // A stable value spares the context's readers a render when only the subpage's name changes.
  // `introSlot` has to be a dependency, as the header delivers that element after the first
  // render.
  const placement = useMemo(
    (): SubpagePlacement => ({
      introSlot,
      requestBack: guard.request,
      unsavedConfirm: <UnsavedConfirm guard={guard} />,
      onSubpageChange: guard.report,
      nameSubpage,
    }),
    [guard, introSlot],
  )
  return { placement, subpage, setIntroSlot }
}
