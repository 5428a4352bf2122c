import { locales } from '#contract/messages/locales.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useLocale } from '#ui/foundation/settings/locale.tsx'

/** Of the offered languages, the one that the person's system prefers. */
const [preferred] = navigator.languages.flatMap(
  (language) => locales.find(({ tag }) => tag === language.split('-', 1)[0]) ?? [],
)

/** Who reads another language better finds it here, in its own words. */
export function LanguageOffer() {
  const { locale, setLocale } = useLocale()
  if (!preferred || preferred.tag === locale) return null
  return (
    <Button variant="ghost" size="sm" lang={preferred.tag} onClick={() => setLocale(preferred.tag)}>
      {preferred.name}
    </Button>
  )
}
