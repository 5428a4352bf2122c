/*
 * Renders the list of settings pages in their groups, with the current page's sections nested
 * below its row. `SettingsNavigation` chooses what is listed, `PageLink` opens a page, and
 * `SectionLink` leads either to a place on the page or to a view of its own. What is marked as
 * current comes from the props, that is from the address and the section in view; nothing is
 * remembered here.
 */
import { Link } from '@tanstack/react-router'
import { ChevronRight } from 'lucide-react'
import { use, type MouseEvent } from 'react'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { settingsGroups, type SettingsPage } from '#ui/foundation/settings/settings-registry.ts'
import { SetupEntry } from '#ui/onboarding/setup/setup-entry.tsx'
import styles from '#ui/components/settings/frame.module.css'
import { pageIcons } from './page-icons.ts'
import { SettingsSurfaceContext } from './surface.ts'

interface SettingsNavigationProps {
  pages: readonly SettingsPage[]
  /** The page that is shown. */
  current: SettingsPage | undefined
  hash: string
  /** The section that is in view. */
  sectionInView: string | undefined
  /** The `view` in the address. */
  view: string | undefined
  /** The list fills the window, and each page lies behind its row. */
  compact: boolean
  /** Scrolls to a section whose link is already in the address. */
  onScrollTo: (sectionId: string) => void
}

/**
 * The remaining props are gathered in `place` and handed to each `SectionLink` unchanged, so those
 * names have to match the ones picked in `SectionLinkProps`.
 */
export function SettingsNavigation({ pages, compact, current, ...place }: SettingsNavigationProps) {
  const t = useTranslation()
  const { leave, presentation } = use(SettingsSurfaceContext)
  // Sections that lie within another one are left out, and a page with a single remaining section
  // gets no nested list, since its own row already leads there.
  const sections = current?.sections.filter(({ within }) => within === undefined) ?? []
  // The order follows `settingsGroups`, and within a group that of `pages`. A group without pages
  // is dropped, so no heading stands over an empty list.
  const groups = settingsGroups
    .map((group) => ({ group, members: pages.filter((page) => page.group === group) }))
    .filter(({ members }) => members.length > 0)
  return (
    <nav aria-label={t('settings.title')} className={styles.navigation}>
      {groups.map(({ group, members }) => (
        <section key={group} aria-labelledby={`settings-group-${group}`}>
          <h2 id={`settings-group-${group}`} className={styles.groupName}>
            {t(`settings.group.${group}`)}
          </h2>
          <ul>
            {members.map((page) => (
              <li key={page.id}>
                <PageLink page={page} active={page === current} chevron={compact} />
                {page === current && !compact && sections.length > 1 && (
                  <ul className={styles.sections}>
                    {sections.map((section) => (
                      <li key={section.id}>
                        <SectionLink {...place} page={page} id={section.id} sectionView={section.view}>
                          {t(section.titleKey)}
                        </SectionLink>
                      </li>
                    ))}
                  </ul>
                )}
              </li>
            ))}
          </ul>
        </section>
      ))}
      {presentation === 'overlay' && leave && <SetupEntry onLeave={leave} />}
    </nav>
  )
}

/**
 * The highlight follows `active`, not the router's own matching; the empty `activeProps` keeps
 * Link from adding its default active class.
 */
function PageLink({ page, active, chevron }: { page: SettingsPage; active: boolean; chevron: boolean }) {
  const t = useTranslation()
  const Icon = pageIcons[page.id]
  return (
    <Link
      to={page.path as string}
      aria-current={active ? 'page' : undefined}
      activeProps={{}}
      className={styles.pageLink}
      data-active={active || undefined}
    >
      <Icon aria-hidden />
      <span>{t(page.titleKey)}</span>
      {chevron && <ChevronRight aria-hidden size={16} />}
    </Link>
  )
}

interface SectionLinkProps extends Pick<SettingsNavigationProps, 'hash' | 'sectionInView' | 'view' | 'onScrollTo'> {
  page: SettingsPage
  id: string
  sectionView: string | undefined
  children: string
}

function SectionLink({ page, id, sectionView, hash, sectionInView, view, onScrollTo, children }: SectionLinkProps) {
  // A section without a `view` must not match an address without one: both are undefined, hence
  // the first check.
  const isOpenView = sectionView !== undefined && sectionView === view
  // While a view is open, scrolling marks nothing. With `view` 'editor', the section whose view is
  // 'editor' is current even if `sectionInView` names another; with no view, the section in view
  // is.
  const isCurrent = isOpenView || (view === undefined && id === sectionInView)
  const onClick = (event: MouseEvent) => {
    // Takes over one case: a plain click on a section whose hash is already in the address, where
    // navigating again would change nothing in it. Links to views, other sections, and clicks with
    // Meta or Ctrl held stay with the browser and the router.
    if (sectionView !== undefined || id !== hash || event.metaKey || event.ctrlKey) return
    event.preventDefault()
    onScrollTo(id)
  }
  return (
    <Link
      to={page.path as string}
      {...(sectionView === undefined
        ? { hash: id, replace: true, state: { locateAnchor: id } }
        : { search: { view: sectionView } as never })}
      activeProps={{}}
      aria-current={isOpenView ? 'page' : isCurrent ? 'location' : undefined}
      className={mergeClassNames(styles.sectionLink)}
      data-active={isCurrent || undefined}
      onClick={onClick}
    >
      {children}
    </Link>
  )
}
