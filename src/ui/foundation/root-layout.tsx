import { QueryClientProvider, type QueryClient } from '@tanstack/react-query'
import { Outlet } from '@tanstack/react-router'
import { BackendClientProvider, type BackendClient } from './client/backend-client.ts'
import { LocaleProvider } from './settings/locale.tsx'

/** Around every page: what components take from their context, and the places of what shows above all pages. */
export function RootLayout({ client, queryClient }: { client: BackendClient; queryClient: QueryClient }) {
  return (
    <QueryClientProvider client={queryClient}>
      <BackendClientProvider value={client}>
        <LocaleProvider>
          {/* Further providers go around the outlet. */}
          <Outlet />
          {/* Toasts, dialogs and shortcuts of the whole window stand here, one line each. */}
        </LocaleProvider>
      </BackendClientProvider>
    </QueryClientProvider>
  )
}
