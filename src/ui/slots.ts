/*
 * Gathers the default exports of the slot modules below this directory; a matching file name is
 * enough to be registered.
 */
import { collectSlots, type HostSlot, type ProviderSlot, type TopBarSlot } from './foundation/slots/slots.ts'

export const slots = collectSlots({
  topBar: import.meta.glob<{ default: TopBarSlot }>('./**/*.top-bar.tsx', { eager: true }),
  hosts: import.meta.glob<{ default: HostSlot }>('./**/*.host.tsx', { eager: true }),
  providers: import.meta.glob<{ default: ProviderSlot }>('./**/*.provider.tsx', { eager: true }),
})
