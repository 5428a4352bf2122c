import type { QueryClient } from '@tanstack/react-query'
import type { AnyRouter } from '@tanstack/react-router'
import type { BackendClient } from '../client/backend-client.ts'
import type { OutsideApps } from '../outside-apps.ts'
import type { Slots } from '../slots/slots.ts'
import type { PageDirectory } from './page-directory.ts'
import type { DashboardPlaces } from './show-task.ts'

/** What routes get to load with, and what code outside components reaches through the router. */
export interface PageContext {
  client: BackendClient
  queryClient: QueryClient
  /** The version of the application that the pages belong to. */
  appVersion: string
  outsideApps: OutsideApps | null
  pages: PageDirectory
  slots: Slots
  dashboard: DashboardPlaces
}

export const contextOf = (router: AnyRouter) => router.options.context as PageContext
