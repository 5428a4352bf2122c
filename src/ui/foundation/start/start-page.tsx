/*
 * Starts the page in a fixed order: it settles the sign-in parameters of the address, gives way to
 * a redirect if there is one, and only then builds the client and the query cache that the router
 * gets as its context.
 */
import { RouterProvider, type AnyRouter } from '@tanstack/react-router'
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { createPageQueryClient } from '../cache/query-client.ts'
import { redirectToConnectSite } from '../client/connect-site.ts'
import { selectBackendTransport, stampStartCalls } from '../client/select-transport.ts'
import { exchangeUrlAuthParams } from '../client/session-token.ts'
import type { PageContext } from '../root-layout.tsx'

/** Joins the page to its back end, then shows what its address names. */
export async function startPage(element: Element, createRouter: (context: PageContext) => AnyRouter): Promise<void> {
  const root = createRoot(element)
  await exchangeUrlAuthParams()
  // Nothing has been rendered yet, so a page that is being sent elsewhere makes no client and
  // shows no routes.
  if (await redirectToConnectSite(undefined)) return
  const client = stampStartCalls(selectBackendTransport(), async () => undefined)
  const queryClient = createPageQueryClient()
  root.render(
    <StrictMode>
      <RouterProvider router={createRouter({ client, queryClient })} />
    </StrictMode>,
  )
}
