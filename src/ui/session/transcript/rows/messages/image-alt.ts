import { useCallback } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

/** Names pictures that nobody has named, by their place among those of a message. */
export function useImageAlt(): (index: number, count: number) => string {
  const t = useTranslation()
  return useCallback(
    (index, count) => (count === 1 ? t('chat.image.single') : t('chat.image.numbered', { index: index + 1, count })),
    [t],
  )
}
