/*
 * Decides whether the mascots below it are dressed for winter, and tells them through a context.
 * The season, the person's setting and a feature flag must all agree before the kit is imported.
 * Until it has arrived, or if it fails to, they get the plain outfit.
 */
import { useEffect, useState, type ReactNode } from 'react'
import { settings } from '#contract/settings/values.ts'
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import { useFeatureFlag } from '#ui/foundation/settings/feature-flags.ts'
import type { ProviderSlot } from '#ui/foundation/slots/slots.ts'
import { isSnowSeason, OutfitProvider, plainOutfit, type MascotOutfit, type SeasonKit } from './outfit.ts'

const { key, defaultValue } = settings['appearance.seasonal-touches']

/** Dresses the mascots for the time of year. */
function SeasonalOutfitProvider({ children }: { children: ReactNode }) {
  const { value, loaded } = useSettingWithLocal(key)
  // Kept from the first render: a page left open past the season's end doesn't change.
  const [isSeason] = useState(() => isSnowSeason(new Date()))
  const isWanted = isSeason && loaded && (typeof value === 'boolean' ? value : defaultValue)
  const hasFlag = useFeatureFlag('seasonal-mascot', { enabled: isWanted })
  const [kit, setKit] = useState<SeasonKit | null>(null)
  const isWorn = isWanted && hasFlag === true
  useEffect(() => {
    if (!isWorn) return
    // An import can't be called off, so a late one is ignored.
    let isCurrent = true
    import('./season-kit.tsx').then(
      (loadedKit) => isCurrent && setKit(loadedKit),
      // It goes without.
      (err) => pageLog('mascot', 'nothing to wear', { err }, 'debug'),
    )
    return () => void (isCurrent = false)
  }, [isWorn])
  // The kit stays in state once loaded, so `isWorn` has to be asked again.
  const worn: MascotOutfit =
    isWorn && kit ? { outfit: { knit: 'winter' }, kit, snow: true, snowEvery: false } : plainOutfit
  return <OutfitProvider value={worn}>{children}</OutfitProvider>
}

export default { order: 5, Component: SeasonalOutfitProvider } satisfies ProviderSlot
