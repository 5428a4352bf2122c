/*
 * Mounts the given content in the page's `#root`, inside the providers for queries, the back end,
 * hotkeys and tooltips.
 */
import { QueryClientProvider } from '@tanstack/react-query'
import type { ReactNode } from 'react'
import { createRoot } from 'react-dom/client'
import { HotkeysProvider } from '#ui/components/primitives/hotkeys/hotkeys-provider.tsx'
import { TooltipProvider } from '#ui/components/primitives/tooltip/tooltip-provider.tsx'
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import { BackendClientProvider, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { startEventBridge, type EventSlot } from '#ui/foundation/events/event-bridge.ts'
import '#ui/shell/theme/base.css'

/** Draws a part of the product in a page of its own, with the real back end behind it. */
export function drawPage(client: BackendClient, slots: EventSlot[], content: ReactNode): void {
  // One query client serves both the event bridge and the components. With two, what the bridge
  // does to its cache would not reach what is drawn.
  const queryClient = createPageQueryClient()
  startEventBridge({ client, queryClient, slots })
  // The page must already have a `#root`, as React throws when it is given null.
  createRoot(document.querySelector('#root')!).render(
    <QueryClientProvider client={queryClient}>
      <BackendClientProvider value={client}>
        <HotkeysProvider>
          <TooltipProvider>{content}</TooltipProvider>
        </HotkeysProvider>
      </BackendClientProvider>
    </QueryClientProvider>,
  )
}
