/*
 * Builds the settings route with an index and one child for every known page id, whether or not
 * this window has that page. The page directory supplies components and answers which pages exist.
 * The index leads to the first page there is, and a missing page ends in `notFound`, which the
 * parent route turns into a redirect.
 */
import { createRoute, Navigate, notFound, redirect, type AnyRoute } from '@tanstack/react-router'
import type { JsonRecord } from '#common/json/read.ts'
import { isCompactLayout } from '#ui/foundation/compact-layout.ts'
import type { PageDirectory } from '#ui/foundation/routes/page-directory.ts'
import { settingsPageIds, type SettingsPageId } from '#ui/foundation/routes/page-names.ts'
import { readRepositoriesSettingsSearch } from '#ui/foundation/routes/page-searches.ts'
import { SettingsPagePending } from './settings-page-pending.tsx'

/** `/settings` and its pages, for any router that draws them: a window's own, or one inside an overlay. */
export function buildSettingsPageRoutes<Parent extends AnyRoute>(parent: Parent, pages: PageDirectory) {
  const layout = pages.find('settings')
  // Without any page, `/settings` itself ends in `notFound`, so the way out must be the dashboard
  // or it would lead back to itself.
  const hasPages = () => settingsPageIds.some((id) => pages.has(`settings-${id}`))
  const settings = createRoute({
    getParentRoute: () => parent,
    path: '/settings',
    ...(layout && { component: layout }),
    // A page that this window lacks: the others are there.
    notFoundComponent: () => <Navigate to={hasPages() ? '/settings' : '/dashboard'} replace />,
  })
  const getParentRoute = () => settings

  const index = createRoute({
    getParentRoute,
    path: '/',
    beforeLoad() {
      // A narrow window shows the list of pages first.
      if (layout && isCompactLayout()) return
      // The order of `settingsPageIds` decides: if only its second and third pages exist, the
      // second opens.
      const first = settingsPageIds.find((id) => pages.has(`settings-${id}`))
      throw first ? redirect({ href: `/settings/${first}`, replace: true }) : notFound()
    },
  })
  const children = settingsPageIds.map((id) => {
    const component = pages.find(`settings-${id}`)
    // With `pendingMs` at 0 the pending component mounts at once and counts its own delay before
    // it draws; `pendingMinMs` at 0 lets the page replace it as soon as it is ready.
    return createRoute({
      getParentRoute,
      path: id,
      validateSearch: searchOf(id, pages),
      beforeLoad() {
        // Checked on each load, so a typed or old address of a missing page doesn't open an empty
        // one.
        if (!pages.has(`settings-${id}`)) throw notFound()
      },
      ...(component && { component }),
      pendingComponent: SettingsPagePending,
      pendingMs: 0,
      pendingMinMs: 0,
    })
  })
  return settings.addChildren([index, ...children])
}

/**
 * The repositories page has its own reader of the search; the others leave it to the directory.
 */
const searchOf =
  (id: SettingsPageId, pages: PageDirectory) =>
  (raw: JsonRecord): object =>
    id === 'repositories' ? readRepositoriesSettingsSearch(raw) : pages.readSearch(`settings-${id}`, raw)
