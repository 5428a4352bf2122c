import { Button } from '#ui/components/primitives/button/button.tsx'
import { useLocale } from '#ui/foundation/settings/locale.tsx'
import { preferredLocale } from '#ui/foundation/settings/preferred-locale.ts'

/** Who reads another language better finds it here, in its own words. */
export function LanguageOffer() {
  const { locale, setLocale } = useLocale()
  if (!preferredLocale || preferredLocale.tag === locale) return null
  const { tag, name } = preferredLocale
  return (
    <Button variant="ghost" size="sm" lang={tag} onClick={() => setLocale(tag)}>
      {name}
    </Button>
  )
}
